// The header fields of a message, and what their values can hold. Plain values: any thread may use them.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace http {

// In the order of the message. Names are compared without regard to case.
class Headers {
 public:
  using Field = std::pair<std::string, std::string>;

  Headers() = default;
  Headers(std::initializer_list<Field> fields) : fields_(fields) {}

  // The first field of that name.
  std::optional<std::string_view> find(std::string_view name) const;
  void set(std::string name, std::string value);  // in the place of all fields of that name
  void add(std::string name, std::string value) { fields_.emplace_back(std::move(name), std::move(value)); }
  bool add_line(std::string_view line);  // "Name: value"; false when there is no colon

  void clear() { fields_.clear(); }
  auto begin() const { return fields_.begin(); }
  auto end() const { return fields_.end(); }

 private:
  std::vector<Field> fields_;
};

// Whether the text can stand in a header without ending it.
bool is_field(std::string_view text);

// "multipart/form-data; boundary=x"
struct MediaType {
  std::string type, subtype;  // in lower case; for the parameters see header_parameter

  static std::optional<MediaType> parse(std::string_view text);
  bool is(std::string_view wanted_type, std::string_view wanted_subtype) const {
    return type == wanted_type && subtype == wanted_subtype;
  }
};

// A parameter behind the first ";" of a value such as Content-Disposition's, without its quotes. The name is
// compared without regard to case; "filename*" is a name of its own and its value is not decoded.
std::optional<std::string> header_parameter(std::string_view value, std::string_view name);

}  // namespace http
