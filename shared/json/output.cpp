#include "json/output.h"

#include <algorithm>
#include <iterator>

#include "json/blocks.h"
#include "json/utf8.h"

namespace json {

namespace {

bool needs_escape(unsigned char c) { return c < 0x20 || c == '"' || c == '\\'; }
bool needs_care(unsigned char c) { return c >= 0x80 || needs_escape(c); }

Block needs_care(Block b) {
  return (b & 0x80) | reinterpret_cast<Block>(b < 0x20) | reinterpret_cast<Block>(b == '"') |
         reinterpret_cast<Block>(b == '\\');
}

// Copies a text that is no longer than two words, and no shorter than one, by its overlapping ends.
template <class Word>
Block copy_ends(char* to, std::string_view s) {
  Word ends[sizeof(Block) / sizeof(Word)];
  const std::size_t last = s.size() - sizeof(Word);
  std::memcpy(&ends[0], s.data(), sizeof(Word));
  std::memcpy(&ends[1], s.data() + last, sizeof(Word));
  std::memcpy(to, &ends[0], sizeof(Word));
  std::memcpy(to + last, &ends[1], sizeof(Word));
  for (std::size_t i = 2; i < std::size(ends); ++i) ends[i] = ends[0];
  return load_block(reinterpret_cast<const char*>(ends));
}

// False where something in it needs an escape or isn't ASCII.
bool copy_plain(char* to, std::string_view s) {
  Block found{};
  if (s.size() >= sizeof(Block)) {
    const std::size_t last = s.size() - sizeof(Block);
    for (std::size_t i = 0; i < last; i += sizeof(Block)) {
      const Block b = load_block(s.data() + i);
      std::memcpy(to + i, &b, sizeof b);
      found |= needs_care(b);
    }
    const Block b = load_block(s.data() + last);
    std::memcpy(to + last, &b, sizeof b);
    found |= needs_care(b);
  } else if (s.size() >= sizeof(std::uint64_t)) {
    found = needs_care(copy_ends<std::uint64_t>(to, s));
  } else if (s.size() >= sizeof(std::uint32_t)) {
    found = needs_care(copy_ends<std::uint32_t>(to, s));
  } else {
    for (std::size_t i = 0; i < s.size(); ++i) {
      to[i] = s[i];
      if (needs_care(static_cast<unsigned char>(s[i]))) return false;
    }
  }
  return !has_match(found);
}

}  // namespace

void Output::grow(std::size_t size) {
  const std::size_t used = this->size();
  std::size_t wanted = std::max(used + size, std::size_t{128});
  const std::size_t room = text_.capacity();
  wanted = wanted <= room ? room : std::max(wanted, 2 * room);
  text_.resize(used);  // what stands behind needn't be copied
  text_.resize_and_overwrite(wanted, [](char*, std::size_t n) { return n; });
  at_ = text_.data() + used;
  end_ = text_.data() + text_.size();
}

void Output::put_string(std::string_view s) {
  char* to = room(s.size() + 2);
  *to++ = '"';
  if (copy_plain(to, s)) {
    to[s.size()] = '"';
    written(to + s.size() + 1);
    return;
  }
  // A reader refuses a whole text for one byte that is no UTF-8: a stray one must never get into a file.
  if (!is_utf8(s)) return put_string(valid_utf8(s));
  written(to);
  while (true) {
    const auto escaped = std::ranges::find_if(s, [](char c) { return needs_escape(static_cast<unsigned char>(c)); });
    const std::size_t plain = static_cast<std::size_t>(escaped - s.begin());
    put(s.substr(0, plain));
    if (plain == s.size()) break;
    put_escape(s[plain]);
    s.remove_prefix(plain + 1);
  }
  put('"');
}

void Output::put_escape(char c) {
  constexpr std::string_view hex = "0123456789abcdef";
  constexpr std::string_view short_forms = "\"\"\\\\\bb\ff\nn\rr\tt";
  put('\\');
  std::size_t i = 0;
  while (i < short_forms.size() && short_forms[i] != c) i += 2;
  if (i < short_forms.size()) return put(short_forms[i + 1]);
  put("u00");
  put(hex[static_cast<unsigned char>(c) >> 4]);
  put(hex[c & 15]);
}

}  // namespace json
