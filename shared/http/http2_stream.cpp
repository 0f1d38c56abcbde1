#include "http/http2_stream.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/at_end.h"
#include "base/text.h"
#include "http/date.h"
#include "json/utf8.h"

namespace http {

namespace {

// The library copies both, and puts the name into lower case.
nghttp2_nv field(std::string_view name, std::string_view value) {
  const auto bytes = [](std::string_view text) {
    return reinterpret_cast<std::uint8_t*>(const_cast<char*>(text.data()));
  };
  return {bytes(name), bytes(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE};
}

}  // namespace

Http2Stream::Http2Stream(Budget::Client& client, const audio_common::asio::any_io_executor& executor,
                         nghttp2_session* session, std::int32_t id, audio_common::Wakeup& output,
                         audio_common::Clock& clock)
    : Body(&client), client_(client), session_(session), id_(id), output_(output), clock_(clock), changed_(executor) {}

void Http2Stream::on_header(std::string_view name, std::string_view value) {
  if (name == ":method") {
    request_.method = value;
  } else if (name == ":path") {
    if (!json::is_utf8(value)) head_fault_ = 400;  // pieces of it are stored
    set_target(request_, value);
  } else if (name == ":authority") {
    request_.headers.add("host", std::string(value));
  } else if (!name.starts_with(':')) {
    waits_for_continue_ |= name == "expect" && base::equals_ignoring_case(value, "100-continue");
    request_.headers.add(std::string(name), std::string(value));
  }
}

void Http2Stream::on_data(std::string_view bytes) {
  received_ += bytes;
  changed_.notify_all();
}

void Http2Stream::on_request_ended() {
  is_request_ended_ = true;
  changed_.notify_all();
}

void Http2Stream::on_reply_sent() {
  is_reply_sent_ = true;
  changed_.notify_all();
}

void Http2Stream::on_closed() {
  is_closed_ = true;
  changed_.notify_all();
}

Task<> Http2Stream::serve(std::span<const Route> routes) {
  is_served_ = true;
  waiting_for_head_.reset();
  co_await client_.budget.take_http2_place();
  const base::AtEnd leave([this] { client_.budget.leave_http2_place(); });
  Response response = empty_response(head_fault_);
  if (!head_fault_) response = co_await answer(routes, request_);
  co_await send(std::move(response));
  make_room(received_.size());  // a client that still sends gets to its end
}

// --- the request

Task<std::expected<std::size_t, std::string>> Http2Stream::read_some(std::span<char> to) {
  if (std::exchange(waits_for_continue_, false) && !is_request_ended_ && !is_closed_) {
    const nghttp2_nv go_on = field(":status", "100");
    nghttp2_submit_headers(session_, NGHTTP2_FLAG_NONE, id_, nullptr, &go_on, 1, nullptr);
    output_.notify_one();
  }
  const Waiting waiting(patience_);
  while (received_.empty() && !is_request_ended_) {
    if (is_closed_) co_return std::unexpected("stream closed before its end");
    co_await changed_.wait();
  }
  const std::size_t size = received_.copy(to.data(), to.size());
  received_.erase(0, size);
  patience_.moved(size);
  make_room(size);
  co_return size;
}

void Http2Stream::make_room(std::size_t bytes) {
  nghttp2_session_consume_stream(session_, id_, bytes);
  output_.notify_one();
}

std::optional<std::uint64_t> Http2Stream::announced_length() const {
  const auto length = request_.number_header("content-length");
  return length ? std::optional(*length) : std::nullopt;
}

Task<> Http2Stream::left() {
  while (!is_closed_) co_await changed_.wait();
}

// --- the reply

Task<> Http2Stream::send(Response response) {
  if (is_closed_) co_return;
  patience_.restart();
  reply_left_ = request_.method == "HEAD" ? 0 : body_length(response).value_or(0);
  submit_head(response, reply_left_ > 0);
  if (reply_left_ > 0) {
    const auto* part = std::get_if<FilePart>(&response.body);
    auto sending = part ? send_file(*part) : send_bytes(std::get<std::string>(response.body));
    co_await std::move(sending);
  }
  const Waiting waiting(patience_);
  while (!is_reply_sent_ && !is_closed_) co_await changed_.wait();
}

void Http2Stream::submit_head(const Response& response, bool sends_body) {
  const std::string status = std::to_string(response.status);
  const auto length = body_length(response);
  const std::string length_text = std::to_string(length.value_or(0));
  const std::string date = date_text(std::chrono::floor<std::chrono::seconds>(clock_.wall()));
  std::vector<nghttp2_nv> fields{field(":status", status)};
  for (const auto& [name, value] : response.headers)
    if (is_field(name) && is_field(value)) fields.push_back(field(name, value));
  if (length) fields.push_back(field("content-length", length_text));
  fields.push_back(field("date", date));

  const nghttp2_data_provider body{
      .source = {.ptr = this},
      .read_callback = [](nghttp2_session*, std::int32_t, std::uint8_t* to, std::size_t size, std::uint32_t* flags,
                          nghttp2_data_source* source, void*) {
        return static_cast<Http2Stream*>(source->ptr)->give_bytes({to, size}, *flags);
      }};
  if (nghttp2_submit_response(session_, id_, fields.data(), fields.size(), sends_body ? &body : nullptr) != 0) {
    nghttp2_submit_rst_stream(session_, NGHTTP2_FLAG_NONE, id_, NGHTTP2_INTERNAL_ERROR);
  }
  output_.notify_one();
}

Task<> Http2Stream::send_file(const FilePart& part) {
  std::vector<char> buffer(std::min<std::uint64_t>(part.size, piece_size));
  while (reply_left_ > 0 && !is_closed_) {
    const std::string_view step = co_await read_file_step(part, part.size - reply_left_, buffer);
    if (step.empty()) {
      nghttp2_submit_rst_stream(session_, NGHTTP2_FLAG_NONE, id_, NGHTTP2_INTERNAL_ERROR);
      co_return output_.notify_one();
    }
    co_await send_bytes(step);
  }
}

Task<> Http2Stream::send_bytes(std::string_view bytes) {
  unsent_ = bytes;
  nghttp2_session_resume_data(session_, id_);
  output_.notify_one();
  const Waiting waiting(patience_);
  while (!unsent_.empty() && !is_closed_) co_await changed_.wait();
}

ssize_t Http2Stream::give_bytes(std::span<std::uint8_t> to, std::uint32_t& flags) {
  if (unsent_.empty()) return NGHTTP2_ERR_DEFERRED;
  const std::size_t size = std::min(to.size(), unsent_.size());
  std::memcpy(to.data(), unsent_.data(), size);
  unsent_.remove_prefix(size);
  reply_left_ -= size;
  patience_.moved(size);
  if (reply_left_ == 0) flags |= NGHTTP2_DATA_FLAG_EOF;
  if (unsent_.empty()) changed_.notify_all();
  return static_cast<ssize_t>(size);
}

}  // namespace http
