// A text that grows at its end. While it is written it holds more room than text; `finish` or the end of the scope
// sets that right.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace json {

class Output {
 public:
  // Bytes that may be read behind what `put_padded` takes.
  static constexpr std::size_t padding = 16;

  explicit Output(std::string& text) : text_(text), at_(text.data() + text.size()), end_(at_) {}
  ~Output() { text_.resize(size()); }
  Output(const Output&) = delete;

  std::size_t size() const { return static_cast<std::size_t>(at_ - text_.data()); }
  std::string_view from(std::size_t position) const { return {text_.data() + position, at_}; }
  void cut(std::size_t size) { at_ = text_.data() + size; }

  // Room for that many bytes; `written` tells where they end.
  char* room(std::size_t size) {
    if (static_cast<std::size_t>(end_ - at_) < size) grow(size);
    return at_;
  }
  void written(char* end) { at_ = end; }

  void put(char c) {
    *room(1) = c;
    ++at_;
  }
  void put(std::string_view s) {
    std::memcpy(room(s.size()), s.data(), s.size());
    at_ += s.size();
  }
  void put_padded(std::string_view s) {
    char* const to = room(s.size() + padding);
    for (std::size_t i = 0; i < s.size(); i += padding) std::memcpy(to + i, s.data() + i, padding);
    at_ += s.size();
  }
  void fill(std::size_t count, char c) {
    std::memset(room(count), c, count);
    at_ += count;
  }
  void put_string(std::string_view s);  // in quotes, escaped; U+FFFD for bytes that are no UTF-8

 private:
  void grow(std::size_t size);
  void put_escape(char c);

  std::string& text_;
  char* at_;
  char* end_;
};

}  // namespace json
