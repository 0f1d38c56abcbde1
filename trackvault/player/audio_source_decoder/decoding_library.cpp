#include "trackvault/player/audio_source_decoder/decoding_library.h"

#include <dlfcn.h>
#include <fmt/format.h>
#include <mutex>
#include <optional>

#include "trackvault/player/audio_source_decoder/library_functions.h"

namespace trackvault::player::audio_source_decoder {

namespace {

// The version whose structures the headers describe. It brings its libavcodec and libavutil along.
constexpr const char* file_name = "libavformat.so." AV_STRINGIFY(LIBAVFORMAT_VERSION_MAJOR);

// More than any picture in a file; a damaged length must not take the device's memory.
constexpr std::size_t largest_allocation = 24 << 20;

std::optional<LibraryFunctions> loaded;  // for good: the library isn't made to be unloaded

std::unexpected<std::string> failure(std::string_view reason) {
  return std::unexpected(fmt::format("Could not load the decoding library: {}", reason));
}

}  // namespace

void* LibraryFunctions::find(const char* name) {
  void* const function = ::dlsym(handle_, name);
  if (!function) missing_ = name;
  return function;
}

const LibraryFunctions& library() { return *loaded; }

std::expected<void, std::string> load_decoding_library() {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  if (loaded) return {};

  void* const handle = ::dlopen(file_name, RTLD_LAZY | RTLD_LOCAL);
  if (!handle) return failure(::dlerror());
  const LibraryFunctions functions(handle);
  if (functions.missing()) return failure(fmt::format("{} lacks {}", file_name, functions.missing()));
  // Its messages quote outside input and come per damaged frame; the errors that matter are returned.
  functions.av_log_set_level(AV_LOG_QUIET);
  functions.av_max_alloc(largest_allocation);
  loaded.emplace(functions);
  return {};
}

}  // namespace trackvault::player::audio_source_decoder
