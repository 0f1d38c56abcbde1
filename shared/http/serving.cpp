#include "http/serving.h"

#include <unistd.h>

#include "base/text.h"

namespace http {

namespace {

// "http://host/path?query" counts as "/path?query".
std::string_view without_origin(std::string_view target) {
  if (target.starts_with('/')) return target;
  const std::size_t scheme_end = target.find("://");
  if (scheme_end == std::string_view::npos) return target;
  const std::size_t path = target.find_first_of("/?", scheme_end + 3);
  return path == std::string_view::npos ? "/" : target.substr(path);
}

}  // namespace

void set_target(Request& request, std::string_view target) {
  target = without_origin(target);
  request.path = base::take_until('?', target);
  request.query = target;
}

std::optional<std::uint64_t> body_length(const Response& response) {
  if (response.status == 204 || response.status == 304) return std::nullopt;
  const auto* part = std::get_if<FilePart>(&response.body);
  return part ? part->size : std::get<std::string>(response.body).size();
}

Task<std::string_view> read_file_step(const FilePart& part, std::uint64_t sent, std::span<char> buffer) {
  const std::size_t wanted = std::min<std::uint64_t>(part.size - sent, buffer.size());
  const auto read = [&] { return ::pread(part.file.get(), buffer.data(), wanted, part.offset + sent); };
  const ssize_t count = co_await audio_common::blocking(read);
  co_return std::string_view(buffer.data(), std::max<ssize_t>(count, 0));
}

}  // namespace http
