#include "analytics/metrics/report/query.h"

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <getopt.h>
#include <optional>

namespace analytics::metrics::report {

namespace {

enum { verbose = 256, brief, remove_files, pretty };

constexpr option long_options[] = {
    {"app", required_argument, nullptr, 'a'},
    {"append", no_argument, nullptr, 'b'},
    {"dir", required_argument, nullptr, 'd'},
    {"metric", required_argument, nullptr, 'm'},
    {"min", no_argument, nullptr, 'n'},
    {"max", no_argument, nullptr, 'x'},
    {"mean", no_argument, nullptr, 'e'},
    {"count", no_argument, nullptr, 'c'},
    {"cover-hours", no_argument, nullptr, 'h'},
    {"cover-utc-min", no_argument, nullptr, 'y'},
    {"cover-utc-max", no_argument, nullptr, 'z'},
    {"query-utc-from", required_argument, nullptr, 'u'},
    {"query-utc-to", required_argument, nullptr, 'v'},
    {"print-utc-now", no_argument, nullptr, 'w'},
    {"verbose", no_argument, nullptr, verbose},
    {"brief", no_argument, nullptr, brief},
    {"remove-files", no_argument, nullptr, remove_files},
    {"pretty", no_argument, nullptr, pretty},
    {},
};

struct Figure {
  int letter;
  bool Shown::*flag;
  const char* global_refusal;
};
constexpr Figure figures[] = {
    {'n', &Shown::min, "global context has no --min"},
    {'x', &Shown::max, "global context has no --max"},
    {'e', &Shown::mean, "global context has no --mean"},
    {'c', &Shown::count, "global context has no --count\n"},
    {'h', &Shown::hours, nullptr},
    {'y', &Shown::utc_min, nullptr},
    {'z', &Shown::utc_max, nullptr},
};

constexpr std::uint64_t hour = 3600;

std::uint64_t utc_now() {
  timespec now{};
  if (clock_gettime(CLOCK_REALTIME, &now) != 0)
    std::fprintf(stderr, "prbm:clock_gettime failed: %s\n", std::strerror(errno));
  return now.tv_sec;
}

std::unexpected<int> refuse(const char* reason, std::FILE* stream = stdout) {
  std::fputs(reason, stream);
  return std::unexpected(1);
}

}  // namespace

std::expected<Query, int> read_query(int argc, char** argv) {
  Query query;
  std::optional<std::uint64_t> from, to;
  for (int letter; (letter = getopt_long(argc, argv, "a:bcd:ehm:nu:v:wxyz", long_options, nullptr)) != -1;) {
    const bool global = query.metrics.empty();
    if (const auto figure = std::ranges::find(figures, letter, &Figure::letter); figure != std::end(figures)) {
      if (global && figure->global_refusal) return refuse(figure->global_refusal);
      Shown& context = global ? query.shown : query.metrics.back().shown;
      context.*figure->flag = true;
    }
    switch (letter) {
      case 'a':
        query.apps.emplace_back(optarg);
        break;
      case 'd':
        query.directories.emplace_back(optarg);
        break;
      case 'm':
        query.metrics.push_back({optarg});
        break;
      case 'u':
      case 'v':
        if (!global) return refuse("only global context can set utc interval");
        // Quotes may come along from a number that was copied out of a report.
        if (std::sscanf(optarg + std::strspn(optarg, "'\""), "%" SCNu64, &(letter == 'u' ? from : to).emplace()) != 1)
          return refuse("prbm:invalid value of count key", stderr);
        break;
      case 'w':
        std::printf("timestamp now = %" PRIu64 "\n", utc_now());
        return std::unexpected(0);
      case verbose:
      case brief:
        query.verbose = letter == verbose;
        break;
      case remove_files:
        query.remove_files = true;
        break;
      case pretty:
        query.pretty = true;
        break;
    }
  }
  query.to = to ? *to : from ? std::min(*from, UINT64_MAX - hour) + hour : utc_now();
  query.from = from.value_or(std::max(query.to, hour) - hour);
  return query;
}

}  // namespace analytics::metrics::report
