#include "platform/lib/confscan/confscan.h"

#include <expected>
#include <string>
#include <vector>

#include "base/files.h"

namespace {

struct Entry {
  std::string group, name, value;
};

std::string_view without_blanks(std::string_view text) {
  constexpr std::string_view blanks = " \t\r";
  const std::size_t first = text.find_first_not_of(blanks);
  return first == text.npos ? "" : text.substr(first, text.find_last_not_of(blanks) + 1 - first);
}

std::expected<std::vector<Entry>, std::string> entries_of(std::string_view text) {
  std::vector<Entry> entries;
  std::string group;
  for (std::size_t at = 0, number = 1; at < text.size(); ++number) {
    const std::size_t end = std::min(text.find('\n', at), text.size());
    const std::string_view line = without_blanks(text.substr(at, end - at));
    at = end + 1;
    if (line.empty() || line.starts_with('#') || line.starts_with(';')) continue;
    if (line.starts_with('[') && line.ends_with(']')) {
      group = without_blanks(line.substr(1, line.size() - 2));
      continue;
    }
    const std::size_t equals = line.find('=');
    if (equals == 0 || equals == line.npos) return std::unexpected("line " + std::to_string(number) + " is no entry");
    entries.push_back({group, std::string(without_blanks(line.substr(0, equals))),
                       std::string(without_blanks(line.substr(equals + 1)))});
  }
  return entries;
}

}  // namespace

struct confscan {
  std::expected<std::vector<Entry>, std::string> entries;
  std::size_t next = 0;
  confscan_entry shown{};
};

confscan* confscan_new() { return new confscan; }
void confscan_free(confscan* parser) { delete parser; }

int confscan_load_cfg(confscan* parser, const char* path) {
  const auto text = base::read_file(path, 1 << 20);
  parser->entries = text ? entries_of(*text) : std::unexpected(text.error().message());
  parser->next = 0;
  return parser->entries.has_value();
}

const char* confscan_parse_err_str(confscan* parser) { return parser->entries ? "" : parser->entries.error().c_str(); }

const confscan_entry* confscan_get_next_cfg(confscan* parser) {
  if (!parser->entries || parser->next == parser->entries->size()) return nullptr;
  const Entry& entry = (*parser->entries)[parser->next++];
  parser->shown = {entry.group.c_str(), entry.name.c_str(), entry.value.c_str()};
  return &parser->shown;
}
