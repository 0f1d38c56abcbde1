#include "http/message.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <fmt/format.h>

namespace http {

namespace {

constexpr std::size_t read_step = std::size_t{64} << 10;

Response with_type(std::string text, unsigned status, const char* type) {
  Response response;
  response.status = status;
  response.headers.add("content-type", type);
  response.body = std::move(text);
  return response;
}

}  // namespace

Task<std::expected<std::string, Refusal>> Body::read_all(std::size_t limit) {
  using enum Rejection::Kind;
  if (std::exchange(taken_, true)) co_return std::unexpected(Refusal(body_consumed_twice));
  const std::uint64_t announced = announced_length().value_or(0);
  if (announced > limit) co_return std::unexpected(Refusal(payload_too_large));

  std::string whole;
  std::size_t size = 0;
  for (;;) {
    // A byte of room beyond the announced length lets the last read find the end without growing the text.
    if (size == whole.size()) whole.resize(size == 0 ? std::min<std::size_t>(announced + 1, read_step) : size * 2);
    const std::span<char> room(whole.data() + size, whole.size() - size);
    const auto read = co_await read_some(room);
    if (!read) co_return std::unexpected(Refusal(body_read, read.error()));
    if (*read == 0) break;
    size += *read;
    if (size > limit) co_return std::unexpected(Refusal(payload_too_large));
  }
  whole.resize(size);
  co_return whole;
}

Task<> Body::discard() {
  std::vector<char> dropped(read_step);
  for (;;) {
    const auto read = co_await read_some(dropped);
    if (!read || *read == 0) co_return;
  }
}

std::expected<std::string_view, Refusal> Request::header(std::string_view name) const {
  const auto value = headers.find(name);
  if (!value) return std::unexpected(Refusal(Rejection::Kind::missing_header, std::string(name)));
  return *value;
}

std::expected<std::uint64_t, Refusal> Request::number_header(std::string_view name) const {
  const auto text = header(name);
  if (!text) return std::unexpected(text.error());
  std::uint64_t number = 0;
  const auto [end, fault] = std::from_chars(text->data(), text->data() + text->size(), number);
  if (fault != std::errc() || end != text->data() + text->size())
    return std::unexpected(Refusal(Rejection::Kind::invalid_header, std::string(name)));
  return number;
}

Response json_response(std::string text, unsigned status) {
  return with_type(std::move(text), status, "application/json");
}

Response html_response(std::string text) { return with_type(std::move(text), 200, "text/html; charset=utf-8"); }

Response empty_response(unsigned status) {
  Response response;
  response.status = status;
  return response;
}

Task<std::expected<std::string, Refusal>> read_json_text(Request& request) {
  if (const auto header = request.headers.find("content-type")) {
    const auto type = MediaType::parse(*header);
    if (!type || !type->is("application", "json"))
      co_return std::unexpected(Refusal(Rejection::Kind::unsupported_media_type));
  }
  co_return co_await request.body.read_all();
}

std::string status_text(unsigned status) {
  static constexpr std::pair<unsigned, std::string_view> reasons[] = {
      {100, "Continue"},
      {101, "Switching Protocols"},
      {102, "Processing"},
      {200, "OK"},
      {201, "Created"},
      {202, "Accepted"},
      {203, "Non Authoritative Information"},
      {204, "No Content"},
      {205, "Reset Content"},
      {206, "Partial Content"},
      {207, "Multi-Status"},
      {208, "Already Reported"},
      {226, "IM Used"},
      {300, "Multiple Choices"},
      {301, "Moved Permanently"},
      {302, "Found"},
      {303, "See Other"},
      {304, "Not Modified"},
      {305, "Use Proxy"},
      {307, "Temporary Redirect"},
      {308, "Permanent Redirect"},
      {400, "Bad Request"},
      {401, "Unauthorized"},
      {402, "Payment Required"},
      {403, "Forbidden"},
      {404, "Not Found"},
      {405, "Method Not Allowed"},
      {406, "Not Acceptable"},
      {407, "Proxy Authentication Required"},
      {408, "Request Timeout"},
      {409, "Conflict"},
      {410, "Gone"},
      {411, "Length Required"},
      {412, "Precondition Failed"},
      {413, "Payload Too Large"},
      {414, "URI Too Long"},
      {415, "Unsupported Media Type"},
      {416, "Range Not Satisfiable"},
      {417, "Expectation Failed"},
      {418, "I'm a teapot"},
      {421, "Misdirected Request"},
      {422, "Unprocessable Entity"},
      {423, "Locked"},
      {424, "Failed Dependency"},
      {426, "Upgrade Required"},
      {428, "Precondition Required"},
      {429, "Too Many Requests"},
      {431, "Request Header Fields Too Large"},
      {451, "Unavailable For Legal Reasons"},
      {500, "Internal Server Error"},
      {501, "Not Implemented"},
      {502, "Bad Gateway"},
      {503, "Service Unavailable"},
      {504, "Gateway Timeout"},
      {505, "HTTP Version Not Supported"},
      {506, "Variant Also Negotiates"},
      {507, "Insufficient Storage"},
      {508, "Loop Detected"},
      {510, "Not Extended"},
      {511, "Network Authentication Required"},
  };
  const auto* found = std::ranges::find(reasons, status, &std::pair<unsigned, std::string_view>::first);
  return fmt::format("{} {}", status, found == std::end(reasons) ? "<unknown status code>" : found->second);
}

}  // namespace http
