#include "http/serving.h"

#include <unistd.h>

#include "base/text.h"

namespace http {

void set_target(Request& request, std::string_view target) {
  // "http://host/path?query" counts as "/path?query", and "http://host" as "/".
  const std::size_t scheme_end = target.starts_with('/') ? target.npos : target.find("://");
  const bool has_origin = scheme_end != target.npos;
  if (has_origin) target.remove_prefix(std::min(target.find_first_of("/?", scheme_end + 3), target.size()));
  request.path = base::take_until('?', target);
  if (has_origin && request.path.empty()) request.path = "/";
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
