#include "platform/lib/confscan/confscan.h"

#include <expected>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/text.h"

namespace {

struct Entry {
  std::string group, name, value;
};

std::expected<std::vector<Entry>, std::string> entries_of(std::string_view text) {
  std::vector<Entry> entries;
  std::string group;
  for (std::size_t number = 1; !text.empty(); ++number) {
    const std::string_view line = base::trimmed(base::take_until('\n', text));
    if (line.empty() || line.starts_with('#') || line.starts_with(';')) continue;
    if (line.starts_with('[') && line.ends_with(']')) {
      group = base::trimmed(line.substr(1, line.size() - 2));
      continue;
    }
    const std::size_t equals = line.find('=');
    if (equals == 0 || equals == line.npos) return std::unexpected("line " + std::to_string(number) + " is no entry");
    entries.push_back({group, std::string(base::trimmed(line.substr(0, equals))),
                       std::string(base::trimmed(line.substr(equals + 1)))});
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
