// What a failed read says. Its text is shown to peers and users, so it is exact to the letter.
#pragma once

#include <cstdint>
#include <string>

namespace json {

struct Error {
  enum class Kind : std::uint8_t {
    syntax,        // no well-formed JSON
    end_of_input,  // the text ends in the middle
    data,          // well-formed, but not the expected record
  };
  enum class Reason : std::uint8_t { other, invalid_type, unknown_field, missing_field };

  Kind kind = Kind::data;
  Reason reason = Reason::other;
  std::string text;          // "missing field `id`"
  std::uint32_t line = 0;    // from 1; 0 when a value tree was read, which has no positions
  std::uint32_t column = 0;  // bytes from the start of the line, the faulty one included

  std::string message() const;  // the text with " at line L column C" where there is a position
};

}  // namespace json
