// prbm-report: sums up the metrics files of some programs over a span of time.
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <unistd.h>

#include "analytics/metrics/report/report.h"

namespace analytics::metrics::report {

namespace {

struct UsedDirectory {
  std::string path;  // with a final '/'
  std::vector<std::string> files;
};

struct DirectoryFailures {
  const char *after_path, *denied, *missing;
};
constexpr DirectoryFailures top_level{"\n", "prbm:Access to top-level data directory denied.\n",
                                      "prbm:Top-level data directory does not exist.\n"};
constexpr DirectoryFailures program_level{"", "prbm:Access to data directory denied.\n",
                                          "prbm:Data directory does not exist.\n"};

std::optional<std::vector<std::string>> entries_of(const std::string& path, const DirectoryFailures& failures) {
  const base::Owned<DIR, closedir> directory(opendir(path.c_str()));
  if (!directory) {
    const int error = errno;
    const char* reason = error == EACCES ? failures.denied : error == ENOENT ? failures.missing : "";
    std::fprintf(stderr, "prbm:opendir returned NULL: %s\nprbm:Failed to open dir at path \"%s\"%s%s",
                 std::strerror(error), path.c_str(), failures.after_path, reason);
    return {};
  }
  std::vector<std::string> names;
  while (const dirent* entry = readdir(directory.get())) names.emplace_back(entry->d_name);
  std::ranges::sort(names);
  return names;
}

UsedDirectory read_program_directory(const std::string& path, const Query& query, Report& report) {
  UsedDirectory used{path + '/'};
  for (const std::string& name : entries_of(path, program_level).value_or(std::vector<std::string>())) {
    if (!name.ends_with(".json")) continue;
    const auto file = read_metrics_file(used.path + name, query.from, query.to);
    if (!file) continue;
    report.add(*file);
    used.files.push_back(name);
  }
  return used;
}

void list_and_remove(const UsedDirectory& used, const Query& query) {
  if (query.verbose && !used.files.empty()) std::fprintf(stderr, "prbm:processed directory: %s\n", used.path.c_str());
  for (const std::string& name : used.files) {
    if (query.verbose) std::fprintf(stderr, "prbm:processed file: %s\n", name.c_str());
    if (query.remove_files && unlink((used.path + name).c_str()) != 0)
      std::fprintf(stderr, "prbm:unlink of processed file failed: %s\n", std::strerror(errno));
  }
}

int run(const Query& query) {
  auto report = Report::create(query);
  if (!report) return 1;

  std::vector<UsedDirectory> used;
  bool any_directory = false;
  for (const std::string& top : query.directories) {
    const auto names = entries_of(top, top_level);
    if (!names) continue;
    any_directory = true;
    for (const std::string& name : *names)
      if (std::ranges::count(query.apps, name))
        used.push_back(read_program_directory(top + '/' + name, query, *report));
  }
  if (!any_directory) {
    std::fputs("prbm:No top-level data directory found.\n", stderr);
    return 5;
  }

  // The files are the only copy until the report is out.
  std::signal(SIGPIPE, SIG_IGN);
  if (std::fputs(report->text().c_str(), stdout) == EOF || std::fflush(stdout) != 0) {
    std::fprintf(stderr, "prbm:failed to write the report: %s\n", std::strerror(errno));
    return 1;
  }
  for (const UsedDirectory& directory : used) list_and_remove(directory, query);
  return 0;
}

}  // namespace

}  // namespace analytics::metrics::report

int main(int argc, char** argv) {
  const auto query = analytics::metrics::report::read_query(argc, argv);
  return query ? analytics::metrics::report::run(*query) : query.error();
}
