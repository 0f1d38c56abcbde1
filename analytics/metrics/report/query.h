// What the command line asks for.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <vector>

namespace analytics::metrics::report {

// The figures to print.
struct Shown {
  bool min = false, max = false, mean = false, count = false;  // of a metric only
  bool hours = false, utc_min = false, utc_max = false;

  bool operator==(const Shown&) const = default;
};

struct Wanted {
  std::string name;  // or a pattern
  Shown shown;

  bool is_pattern() const { return name.find_first_of(".^$*+?{}[]\\|():") != name.npos; }
};

struct Query {
  std::vector<std::string> directories, apps;
  std::vector<Wanted> metrics;
  Shown shown;
  std::uint64_t from = 0, to = 0;  // UTC seconds
  bool verbose = false, remove_files = false, pretty = false;
};

// In place of a query: the exit status, after the reason or the time was printed.
std::expected<Query, int> read_query(int argc, char** argv);

}  // namespace analytics::metrics::report
