#include "jansson_support/jansson_support.h"

namespace jansson_support {

std::expected<Json, json_error_t> parse(std::string_view text, std::size_t flags) {
  json_error_t error;
  if (Json value{json_loadb(text.empty() ? "" : text.data(), text.size(), flags, &error)}) return value;
  return std::unexpected(error);
}

std::expected<Json, json_error_t> parse_file(const std::string& path, std::size_t flags) {
  json_error_t error;
  if (Json value{json_load_file(path.c_str(), flags, &error)}) return value;
  return std::unexpected(error);
}

std::string dump(const json_t* value, std::size_t flags) {
  const auto add = [](const char* piece, std::size_t size, void* text) noexcept {
    static_cast<std::string*>(text)->append(piece, size);
    return 0;
  };
  std::string text;
  if (json_dump_callback(value, add, &text, flags) != 0) text.clear();
  return text;
}

}  // namespace jansson_support
