#include "http/message.h"

#include <algorithm>
#include <limits>

#include "audio_common/options.h"

namespace http {

namespace {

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
  const std::uint64_t most = announced_length().value_or(limit);
  if (most > limit) co_return std::unexpected(Refusal(payload_too_large));

  // A byte of room beyond the announced length lets the last read find the end without growing the text.
  std::string whole(std::min<std::size_t>(most + 1, piece_size), '\0');
  std::size_t size = 0;
  for (;;) {
    if (size == whole.size()) {
      if (size == piece_size && client_) {
        const auto turn = co_await client_->budget.wait_for_memory();
        hold(most);
      }
      whole.resize(std::min<std::size_t>(most + 1, size * 4));
    }
    const std::span<char> room(whole.data() + size, whole.size() - size);
    const auto read = co_await read_some(room);
    if (!read) co_return std::unexpected(Refusal(body_read, read.error()));
    if (*read == 0) break;
    size += *read;
    if (size > limit) co_return std::unexpected(Refusal(payload_too_large));
  }
  whole.resize(size);
  hold(size);
  co_return whole;
}

void Body::hold(std::size_t size) {
  held_ = {};
  if (client_ && size > piece_size) held_ = Budget::Held(*client_, size);
}

Task<> Body::discard() {
  std::vector<char> dropped(piece_size);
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

bool has_too_many_values(std::string_view text) {
  return std::ranges::count_if(text, [](char c) { return c == ',' || c == '[' || c == '{'; }) > most_json_values;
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
