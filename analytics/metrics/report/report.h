// The sums over the files that were used, and their text.
#pragma once

#include <list>
#include <memory>
#include <regex.h>
#include <unordered_map>

#include "analytics/metrics/report/metrics_file.h"
#include "analytics/metrics/report/query.h"
#include "base/owned.h"

namespace analytics::metrics::report {

class Report {
 public:
  // Nothing, after a line on standard error, when a pattern is invalid. The query must outlive the report.
  static std::optional<Report> create(const Query& query);

  void add(const MetricsFile& file);
  std::string text() const;

 private:
  struct Coverage {
    uint64_t utc_min = UINT64_MAX, utc_max = 0, seconds = 0;
    void add(const MetricsFile& file);
    // The members that are shown, each as `before`, its quoted name, `between` and its value.
    std::vector<std::string> members(const Shown& shown, const char* before, const char* between) const;
  };
  struct Metric : Wanted {
    minmaxmean_fp_bucket summary{};
    Coverage coverage;
    std::string text() const;
  };
  struct Pattern {
    Shown shown;
    regex_t storage;
    base::Owned<regex_t, regfree> compiled;
  };
  struct NameHash {
    size_t operator()(const std::string& name) const {
      return quickmixhash32def(name.data(), name.size(), PRBMTRCS_NAME_SEED);
    }
  };

  explicit Report(const Query& query) : query_(query) {}
  Metric& add_metric(const Wanted& wanted);
  Metric* find_metric(const std::string& name);

  const Query& query_;
  Coverage coverage_;
  std::vector<Metric> metrics_;
  std::unordered_map<std::string, size_t, NameHash> index_;
  std::list<Pattern> patterns_;  // a list, since each points into itself
};

}  // namespace analytics::metrics::report
