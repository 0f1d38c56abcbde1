// The boxes of an MP4 file (ISO/IEC 14496-12), as far as encryption has to read and write them. Free of state.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace recorder {

using Bytes = std::vector<std::uint8_t>;

// A box is shorter than its kind demands, or is not what the muxer is known to write.
struct UnfitBox : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Big-endian numbers in bytes that belong to somebody else. What lies beyond them is an UnfitBox.
class Fields {
 public:
  explicit Fields(std::span<std::uint8_t> bytes) : bytes_(bytes) {}

  template <std::unsigned_integral T = std::uint32_t>
  T get(std::size_t at) const {
    T value = 0;
    for (std::uint8_t byte : part(at, sizeof(T))) value = value << 8 | byte;
    return value;
  }
  template <std::unsigned_integral T = std::uint32_t>
  void set(std::size_t at, std::type_identity_t<T> value) const {
    auto field = part(at, sizeof(T));
    for (std::size_t i = sizeof(T); i-- > 0; value >>= 8) field[i] = value;
  }
  std::span<std::uint8_t> part(std::size_t at, std::size_t size) const {
    if (at > bytes_.size() || size > bytes_.size() - at) throw UnfitBox("a box is too short");
    return bytes_.subspan(at, size);
  }
  std::span<std::uint8_t> from(std::size_t at) const { return part(at, bytes_.size() - at); }
  std::size_t size() const { return bytes_.size(); }

 private:
  std::span<std::uint8_t> bytes_;
};

struct Box {
  std::string_view type;
  std::span<std::uint8_t> whole;
  Fields body;

  // Of a full box, whose body begins with them.
  std::uint8_t version() const { return body.get<std::uint8_t>(0); }
  std::uint32_t flags() const { return body.get(0) & 0xffffff; }
};

// `bytes` must be whole boxes.
std::vector<Box> boxes_in(std::span<std::uint8_t> bytes);
// The first one of that type, which must be there.
Box box_in(std::span<std::uint8_t> bytes, std::string_view type);

// Appends to `out`.
class BoxWriter {
 public:
  explicit BoxWriter(Bytes& out) : out_(out) {}

  template <std::unsigned_integral T = std::uint32_t>
  void number(std::type_identity_t<T> value) {
    for (int shift = 8 * (sizeof(T) - 1); shift >= 0; shift -= 8) out_.push_back(value >> shift);
  }
  void bytes(std::span<const std::uint8_t> bytes) { out_.insert(out_.end(), bytes.begin(), bytes.end()); }
  void text(std::string_view text) { out_.insert(out_.end(), text.begin(), text.end()); }

  // A box of that type around what `fill` writes.
  void box(std::string_view type, auto fill) {
    const std::size_t begin = position();
    number(0);
    text(type);
    fill();
    Fields(out_).set(begin, position() - begin);
  }
  std::size_t position() const { return out_.size(); }

 private:
  Bytes& out_;
};

}  // namespace recorder
