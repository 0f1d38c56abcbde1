#include "audio_common/report_table.h"

#include <algorithm>
#include <locale.h>
#include <string_view>
#include <wchar.h>

namespace audio_common {

namespace {

// Columns on a terminal, where a character may take none, one or two. The C library knows them, but
// only for the thread's locale, which a service leaves at "C".
class DisplayWidth {
 public:
  DisplayWidth() : locale_(::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)), before_(::uselocale(locale_)) {}
  DisplayWidth(const DisplayWidth&) = delete;
  ~DisplayWidth() {
    ::uselocale(before_);
    if (locale_) ::freelocale(locale_);
  }

  std::size_t operator()(std::string_view text) const {
    std::size_t width = 0;
    mbstate_t state{};
    while (!text.empty()) {
      wchar_t character;
      const std::size_t length = ::mbrtowc(&character, text.data(), text.size(), &state);
      if (length == 0 || length > text.size()) {  // a zero byte, or no character
        state = {};
        text.remove_prefix(1);
        continue;
      }
      width += std::max(::wcwidth(character), 0);
      text.remove_prefix(length);
    }
    return width;
  }

 private:
  locale_t locale_, before_;
};

std::string_view take_line(std::string_view& text) {
  const auto end = std::min(text.find('\n'), text.size());
  const auto line = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return line;
}

}  // namespace

std::string ReportTable::text() const {
  const DisplayWidth width_of;
  std::vector<std::size_t> widths;
  for (const Row& row : rows_) {
    widths.resize(std::max(widths.size(), row.size()));
    for (std::size_t i = 0; i < row.size(); ++i)
      for (std::string_view cell = row[i]; !cell.empty();) widths[i] = std::max(widths[i], width_of(take_line(cell)));
  }

  std::string out;
  for (const Row& row : rows_) {
    std::vector<std::string_view> cells(row.begin(), row.end());
    cells.resize(widths.size());
    do {  // a cell with line breaks makes the row as many lines high
      for (std::size_t i = 0; i < cells.size(); ++i) {
        const std::string_view line = take_line(cells[i]);
        out += ' ';
        out += line;
        if (i + 1 < cells.size() || last_ == LastColumn::filled_up) out.append(widths[i] - width_of(line), ' ');
        out += ' ';
      }
      out += '\n';
    } while (std::ranges::any_of(cells, [](std::string_view rest) { return !rest.empty(); }));
  }
  return out;
}

}  // namespace audio_common
