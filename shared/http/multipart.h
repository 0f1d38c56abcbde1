// Reads a multipart/form-data body part by part as it arrives; no part is ever held whole. Belongs to the task that
// reads the request's body.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "http/message.h"

namespace http {

class MultipartReader {
 public:
  // The boundary is the Content-Type's parameter of that name.
  MultipartReader(Body& body, std::string_view boundary);

  // The next part's headers, behind whatever is left of the current part; empty at the end of the body.
  // An error is a text about the body's form or its reading; nothing can be read after it.
  Task<std::expected<std::optional<Headers>, std::string>> next_part();

  // More of the current part's content, valid until the next call; empty at its end.
  Task<std::expected<std::string_view, std::string>> read();

 private:
  enum class State : std::uint8_t { content, head, ended };
  using Done = std::expected<void, std::string>;

  std::string_view held() const { return {buffer_.data() + begin_, end_ - begin_}; }
  std::string_view take(std::size_t size);
  Task<Done> fill();
  Task<std::expected<std::string_view, std::string>> take_line();
  Task<Done> pass_delimiter();

  Body& body_;
  std::string delimiter_;  // CR LF, two hyphens and the boundary
  std::vector<char> buffer_;
  std::size_t begin_ = 0, end_ = 0;  // what is held and not yet handed out
  State state_ = State::content;     // what stands before the first part is read like a part, and dropped
};

}  // namespace http
