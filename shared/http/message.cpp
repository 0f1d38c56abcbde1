#include "http/message.h"

#include <algorithm>
#include <limits>

#include "audio_common/options.h"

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
  const auto number = audio_common::parse_number(*text, std::numeric_limits<std::uint64_t>::max());
  if (!number) return std::unexpected(Refusal(Rejection::Kind::invalid_header, std::string(name)));
  return *number;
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

}  // namespace http
