#include "recorder/takebox_av/common/option_texts.h"

#include "base/text.h"

namespace recorder {

std::span<char* const> texts_of(char* const* list) {
  std::size_t count = 0;
  while (list && list[count]) ++count;
  return {list, count};
}

std::string without_characters(std::string text, std::string_view characters) {
  std::erase_if(text, [&](char character) { return characters.contains(character); });
  return text;
}

StreamOptions split_options(std::string_view text) {
  StreamOptions options;
  for (const std::string_view part : base::split(text, '&')) {
    const std::size_t equals = part.find('=');
    if (equals != part.npos) options[std::string(part.substr(0, equals))] = part.substr(equals + 1);
  }
  return options;
}

bool has_option(std::string_view text, std::string_view beginning) {
  return text.starts_with(beginning) || text.contains(std::string("&").append(beginning));
}

std::string options_for_readers(std::string_view text) {
  std::string joined;
  for (const auto& [key, value] : split_options(text)) {
    if (key == "mediadbus" || key == "mediadbus-interface" || key == "mediadbus-object") continue;
    joined.append(joined.empty() ? "" : "&").append(key).append("=").append(value);
  }
  return joined;
}

}  // namespace recorder
