// The store's part of the device's server report: settings, players, the whole database and an overview of
// the content, as text. Only reads files; the store may be running or not. Runs alone in the process.
#pragma once

#include <string>

namespace trackvault::storage::subsystems::database {

struct ReportFiles {
  std::string settings = "/etc/vereviz/trackvault/settings.json";
  std::string database = "/etc/vereviz/trackvault/db.json";
  std::string states = "/var/run/trackvault/server-report-files/";  // what the running store leaves for the report
};

// Masks all credentials from now on, in the whole process. Whatever goes wrong is part of the text.
std::string server_report(const ReportFiles& files = {});

}  // namespace trackvault::storage::subsystems::database
