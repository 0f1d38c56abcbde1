// PipeWire's relaxed JSON, token by token. A cursor reads a text that it doesn't own, and that needs no final NUL.
#pragma once

#include <optional>
#include <spa/utils/json.h>
#include <string>
#include <string_view>

namespace analytics {

// A value as it stands in the text: a string with its quotes, a bare word, or the opening bracket of a container.
struct JsonToken {
  std::string_view raw;

  bool is_object() const { return raw == "{"; }
  bool is_array() const { return raw == "["; }
  std::string text() const;             // a string unescaped, a bare word as it is
  std::optional<float> number() const;  // whatever the locale
};

class JsonCursor {
 public:
  explicit JsonCursor(std::string_view text);
  JsonCursor(const JsonCursor&) = delete;  // inner cursors point at it

  // Nothing at the end of the container or the text, and after a syntax error. A container that is not entered is
  // passed over.
  std::optional<JsonToken> next();
  // The content of the container whose bracket `next` has just given. It must not outlive this cursor.
  JsonCursor enter() { return JsonCursor(json_); }

 private:
  explicit JsonCursor(spa_json& outer);

  spa_json json_;
};

// For writers: the text with a backslash before each quote and backslash.
std::string json_escaped(std::string_view text);

}  // namespace analytics
