#include "castwarden/model/audit_log.h"

#include "base/files.h"
#include "glib_support/log.h"
#include "jansson_support/jansson_support.h"

namespace castwarden {

using glib_support::log_error;

std::string audit_log_entry(const SourceConfig& source, std::size_t count, SourceState new_state, std::time_t when) {
  ::tzset();  // the device's zone may have been changed since the start
  std::tm local{};
  char time[64] = "";
  if (::localtime_r(&when, &local)) std::strftime(time, sizeof time, "%a %b %e %T %Y", &local);
  return fmt::format("SrcID: {} | Prio: {} of {} | State: {}->{} | {}", source.public_id(), source.prio, count,
                     api_enum_to_string(source.state), api_enum_to_string(new_state), time);
}

void audit_log_append(const std::string& path, const std::string& entry) {
  constexpr std::size_t most_entries = 100;
  const auto file = jansson_support::parse_file(path);
  if (!file) {
    const json_error_t& error = file.error();
    return log_error("Failed to load audit log file, Error: {}, Source: {}, Line: {}, Column: {}", error.text,
                     error.source, error.line, error.column);
  }
  json_t* const entries = file->get();
  if (json_array_insert_new(entries, 0, jansson_support::make(entry).release()) != 0)
    return log_error("Failed to insert log in json blob");
  while (json_array_size(entries) > most_entries) json_array_remove(entries, json_array_size(entries) - 1);
  if (!base::replace_file(path, jansson_support::dump(entries, JSON_INDENT(2))))
    log_error("Failed to save json blob to file");
}

}  // namespace castwarden
