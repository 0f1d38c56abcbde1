#include "analytics/metrics/report/report.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

#include "analytics/common/decimal.h"
#include "analytics/common/relaxed_json.h"

namespace analytics::metrics::report {

namespace {

std::string in_quotes(std::string_view text) { return '"' + json_escaped(text) + '"'; }

// A figure that may be unknown is an array of one element or none.
std::string array_of(bool known, const std::string& figure) { return known ? '[' + in_quotes(figure) + ']' : "[]"; }

std::string joined(const std::vector<std::string>& parts, const char* separator) {
  std::string text;
  for (const std::string& part : parts) text += (&part == parts.data() ? "" : separator) + part;
  return text;
}

}  // namespace

std::optional<Report> Report::create(const Query& query) {
  Report report(query);
  for (const Wanted& wanted : query.metrics) {
    if (!wanted.is_pattern()) {
      report.add_metric(wanted);
      continue;
    }
    Pattern& pattern = report.patterns_.emplace_back(wanted.shown);
    if (const int error = regcomp(&pattern.storage, wanted.name.c_str(), REG_EXTENDED | REG_NOSUB)) {
      std::fprintf(stderr, "prbm:ERROR: invalid (extended-) regex \"%s\".\nrecomp error: %d\n", wanted.name.c_str(),
                   error);
      return {};
    }
    pattern.compiled.reset(&pattern.storage);
  }
  return report;
}

Report::Metric& Report::add_metric(const Wanted& wanted) {
  index_.emplace(wanted.name, metrics_.size());
  return metrics_.emplace_back(wanted);
}

Report::Metric* Report::find_metric(const std::string& name) {
  if (const auto known = index_.find(name); known != index_.end()) return &metrics_[known->second];
  for (const Pattern& pattern : patterns_)
    if (regexec(pattern.compiled.get(), name.c_str(), 0, nullptr, 0) == 0) return &add_metric({name, pattern.shown});
  return nullptr;
}

void Report::add(const MetricsFile& file) {
  coverage_.add(file);
  for (const auto& [name, summary] : file.buckets) {
    Metric* metric = find_metric(name);
    if (!metric) continue;
    minmaxmean_fp_bucket_update(&metric->summary, summary.count, summary.mean, summary.min, summary.max);
    metric->coverage.add(file);
  }
}

void Report::Coverage::add(const MetricsFile& file) {
  utc_min = std::min(utc_min, file.start());
  utc_max = std::max(utc_max, file.utc_write);
  seconds += std::min(file.elapsed_sec, UINT64_MAX - seconds);
}

std::vector<std::string> Report::Coverage::members(const Shown& shown, const char* before, const char* between) const {
  std::vector<std::string> members;
  const auto add = [&](const char* name, const std::string& value) {
    members.push_back(before + in_quotes(name) + between + value);
  };
  if (shown.hours) add("hours", in_quotes(decimal(static_cast<double>(seconds) / 3600, 3)));
  if (shown.utc_min) add("utc_min", array_of(utc_min != UINT64_MAX, std::to_string(utc_min)));
  if (shown.utc_max) add("utc_max", array_of(utc_max != 0, std::to_string(utc_max)));
  return members;
}

std::string Report::Metric::text() const {
  std::vector<std::string> members = coverage.members(shown, "", ": ");
  if (shown.min) members.push_back("\"min\": " + array_of(summary.count, decimal(summary.min)));
  if (shown.max) members.push_back("\"max\": " + array_of(summary.count, decimal(summary.max)));
  if (shown.mean) members.push_back("\"mean\": " + array_of(summary.count, decimal(summary.mean)));
  if (shown.count) members.push_back("\"count\": " + in_quotes(std::to_string(summary.count)));
  return "\n    " + in_quotes(name) + " : {" + joined(members, ", ") + '}';
}

std::string Report::text() const {
  std::vector<std::string> members = coverage_.members(query_.shown, "\n  ", " : "), apps, metrics;
  for (const std::string& app : query_.apps) apps.push_back(in_quotes(app));
  if (!apps.empty()) members.push_back("\n  \"apps\" : [" + joined(apps, ", ") + ']');
  for (const Metric& metric : metrics_)
    if (metric.shown != Shown{}) metrics.push_back(metric.text());
  if (!metrics_.empty()) members.push_back("\n  \"metrics\" : {" + joined(metrics, ",") + "\n  }");

  std::string text = '{' + joined(members, ",") + "\n}";
  if (!query_.pretty) std::erase_if(text, [](unsigned char character) { return std::isspace(character); });
  return text + '\n';
}

}  // namespace analytics::metrics::report
