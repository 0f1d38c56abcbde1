#include "http/multipart.h"

#include <cstring>

namespace http {

MultipartReader::MultipartReader(Body& body, std::string_view boundary)
    : body_(body), delimiter_("\r\n--" + std::string(boundary)), buffer_(piece_size + delimiter_.size()) {
  // The first delimiter may stand at the very start, without the line break that belongs to all others.
  buffer_[end_++] = '\r';
  buffer_[end_++] = '\n';
}

std::string_view MultipartReader::take(std::size_t size) {
  const std::string_view taken = held().substr(0, size);
  begin_ += taken.size();
  return taken;
}

Task<MultipartReader::Done> MultipartReader::fill() {
  std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
  end_ -= std::exchange(begin_, 0);
  const std::size_t before = end_;
  // To the brim: what is read next is written to a disk.
  while (end_ < buffer_.size()) {
    const std::span<char> room(buffer_.data() + end_, buffer_.size() - end_);
    const auto count = co_await body_.read_some(room);
    if (!count) co_return std::unexpected(count.error());
    if (*count == 0) break;
    end_ += *count;
  }
  if (end_ == before) co_return std::unexpected("incomplete multipart stream");
  co_return Done();
}

Task<std::expected<std::string_view, std::string>> MultipartReader::read() {
  while (state_ == State::content) {
    const std::string_view text = held();
    const void* found = ::memmem(text.data(), text.size(), delimiter_.data(), delimiter_.size());
    if (found == text.data()) {
      const auto passed = co_await pass_delimiter();
      if (!passed) co_return std::unexpected(passed.error());
      break;
    }
    if (found) co_return take(static_cast<const char*>(found) - text.data());
    // The last bytes may be the beginning of a delimiter.
    if (text.size() >= delimiter_.size()) co_return take(text.size() - delimiter_.size() + 1);
    const auto filled = co_await fill();
    if (!filled) co_return std::unexpected(filled.error());
  }
  co_return std::string_view();
}

Task<std::expected<std::string_view, std::string>> MultipartReader::take_line() {
  for (;;) {
    const std::string_view text = held();
    const std::size_t end = text.find("\r\n");
    if (end != std::string_view::npos) co_return take(end + 2).substr(0, end);
    if (text.size() > head_limit) co_return std::unexpected("a part's header is too long");
    const auto filled = co_await fill();
    if (!filled) co_return std::unexpected(filled.error());
  }
}

Task<MultipartReader::Done> MultipartReader::pass_delimiter() {
  take(delimiter_.size());
  while (held().size() < 2) {
    const auto filled = co_await fill();
    if (!filled) co_return std::unexpected(filled.error());
  }
  if (held().starts_with("--")) {
    state_ = State::ended;
    co_await body_.discard();
    co_return Done();
  }
  const auto rest = co_await take_line();
  if (!rest) co_return std::unexpected(rest.error());
  if (rest->find_first_not_of(" \t") != std::string_view::npos)
    co_return std::unexpected("invalid text behind a boundary");
  state_ = State::head;
  co_return Done();
}

Task<std::expected<std::optional<Headers>, std::string>> MultipartReader::next_part() {
  while (state_ == State::content) {
    const auto passed_over = co_await read();
    if (!passed_over) co_return std::unexpected(passed_over.error());
  }
  if (state_ == State::ended) co_return std::nullopt;

  Headers headers;
  std::size_t size = 0;
  for (;;) {
    const auto line = co_await take_line();
    if (!line) co_return std::unexpected(line.error());
    if (line->empty()) break;
    size += line->size();
    if (size > head_limit || !headers.add_line(*line)) co_return std::unexpected("invalid header in a part");
  }
  state_ = State::content;
  co_return headers;
}

}  // namespace http
