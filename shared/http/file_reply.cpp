#include "http/file_reply.h"

#include <algorithm>
#include <fcntl.h>
#include <fmt/format.h>
#include <limits>
#include <sys/stat.h>

#include "audio_common/options.h"
#include "audio_common/url.h"
#include "base/text.h"
#include "http/date.h"

namespace http {

namespace {

using std::chrono::sys_seconds;

struct OpenFile {
  base::FileDescriptor descriptor;
  std::uint64_t size = 0;
  sys_seconds modified;
};

Refusal open_refusal(int fault) {
  switch (fault) {
    case ENOENT:
    case ENOTDIR:
    case ENAMETOOLONG:
    case ELOOP:
      return Rejection::Kind::not_found;
    case EACCES:
    case EPERM:
      return Rejection::Kind::file_permission;
    default:
      return Rejection::Kind::file_open;
  }
}

std::expected<OpenFile, Refusal> open_file(const std::string& path) {
  // Without waiting, should the path name a pipe.
  base::FileDescriptor descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
  if (!descriptor) return std::unexpected(open_refusal(errno));
  struct stat status {};
  if (::fstat(descriptor.get(), &status) != 0) return std::unexpected(open_refusal(errno));
  if (!S_ISREG(status.st_mode)) return std::unexpected(Refusal(Rejection::Kind::not_found));
  return OpenFile{std::move(descriptor), static_cast<std::uint64_t>(status.st_size),
                  sys_seconds(std::chrono::seconds(status.st_mtim.tv_sec))};
}

std::optional<sys_seconds> date_header(const Request& request, std::string_view name) {
  const auto text = request.headers.find(name);
  return text ? parse_date(*text) : std::nullopt;
}

struct Range {
  std::uint64_t begin, end;  // the end is no longer part of it; empty when nothing can be sent
};

// "bytes=0-99", "bytes=100-", "bytes=-50". Whatever else is asked for gets the whole file.
std::optional<Range> wanted_range(const Request& request, std::uint64_t size, sys_seconds modified) {
  const auto header = request.headers.find("range");
  if (!header || !header->starts_with("bytes=")) return std::nullopt;
  if (const auto condition = request.headers.find("if-range")) {
    const auto date = parse_date(*condition);
    if (!date || modified > *date) return std::nullopt;
  }
  const std::string_view text = header->substr(6);
  const std::size_t dash = text.find('-');
  if (dash == std::string_view::npos) return std::nullopt;
  const auto number = [](std::string_view digits) {
    return audio_common::parse_number(digits, std::numeric_limits<std::uint64_t>::max());
  };
  const auto first = number(text.substr(0, dash)), last = number(text.substr(dash + 1));
  if (dash == 0) return last ? std::optional(Range{size - std::min(*last, size), size}) : std::nullopt;
  if (!first || (!last && dash + 1 != text.size()) || (last && *last < *first)) return std::nullopt;
  const std::uint64_t end = last && *last < size ? *last + 1 : size;
  return Range{std::min(*first, end), end};
}

Response reply_with(const Request& request, OpenFile file, std::string type) {
  const auto unmodified_since = date_header(request, "if-unmodified-since");
  if (unmodified_since && file.modified > *unmodified_since) return empty_response(412);
  const auto modified_since = date_header(request, "if-modified-since");
  if (modified_since && file.modified <= *modified_since) return empty_response(304);

  Response response;
  response.headers = {
      {"content-type", std::move(type)}, {"accept-ranges", "bytes"}, {"last-modified", date_text(file.modified)}};
  Range range{0, file.size};
  if (const auto wanted = wanted_range(request, file.size, file.modified)) {
    if (wanted->begin >= wanted->end) {
      response = empty_response(416);
      response.headers.add("content-range", fmt::format("bytes */{}", file.size));
      return response;
    }
    range = *wanted;
    response.status = 206;
    response.headers.add("content-range", fmt::format("bytes {}-{}/{}", range.begin, range.end - 1, file.size));
  }
  response.body = FilePart{std::move(file.descriptor), range.begin, range.end - range.begin};
  return response;
}

bool is_directory(const std::string& path) {
  struct stat status {};
  return ::stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

bool is_safe(std::string_view decoded_path) {
  if (decoded_path.find('\0') != std::string_view::npos) return false;
  for (const std::string_view name : base::split(decoded_path, '/')) {
    if (name.starts_with("..") || name.find('\\') != std::string_view::npos) return false;
  }
  return true;
}

}  // namespace

Task<Reply> file_reply(const Request& request, std::string path) {
  const auto open = [&] { return open_file(path); };
  auto file = co_await audio_common::blocking(open);
  if (!file) co_return std::unexpected(std::move(file.error()));
  co_return reply_with(request, std::move(*file), media_type_of(path));
}

Task<Reply> static_file(const Request& request, std::string directory) {
  const std::string decoded = audio_common::percent_decode(request.path);
  if (!is_safe(decoded)) co_return std::unexpected(Refusal(Rejection::Kind::not_found));
  std::string path = directory + "/" + decoded;
  const auto open = [&] {
    if (is_directory(path)) path += "/index.html";
    return open_file(path);
  };
  auto file = co_await audio_common::blocking(open);
  if (!file) co_return std::unexpected(std::move(file.error()));
  co_return reply_with(request, std::move(*file), media_type_of(path));
}

}  // namespace http
