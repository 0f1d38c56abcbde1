// The tables of the server reports: columns without borders, as wide as their widest cell.
#pragma once

#include <string>
#include <vector>

namespace audio_common {

class ReportTable {
 public:
  using Row = std::vector<std::string>;
  enum class LastColumn { filled_up, as_it_is };

  explicit ReportTable(Row names, LastColumn last = LastColumn::filled_up) : rows_{std::move(names)}, last_(last) {}
  void add(Row row) { rows_.push_back(std::move(row)); }  // missing cells are empty
  bool empty() const { return rows_.size() == 1; }
  std::string text() const;  // every row ends with a newline; the names are the first

 private:
  std::vector<Row> rows_;
  LastColumn last_;
};

}  // namespace audio_common
