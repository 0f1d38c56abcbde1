// Prints the audit log for the device's server report, newest first.
#include <cstdio>

#include "castwarden/model/paths.h"
#include "jansson_support/jansson_support.h"

int main() {
  std::printf("\n----- %s -----\n\n", "CastWarden Audit Logs");
  const auto entries = jansson_support::parse_file(castwarden::audit_log_path);
  if (!entries) {
    std::printf("Couldn't open audit log file");
    return 0;
  }
  for (std::size_t i = 0; i < json_array_size(entries->get()); ++i)
    if (const char* const entry = json_string_value(json_array_get(entries->get(), i))) std::puts(entry);
}
