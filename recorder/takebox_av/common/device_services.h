// What the recorder asks and tells the device's services on the system bus. Blocking; any thread may call. Failures are
// logged.
#pragma once

#include <optional>
#include <string>

namespace recorder {

std::optional<std::string> read_serial_number();

// No answer is awaited.
bool stor_mngr_send_read_write_failure(const char* storage_id);

}  // namespace recorder
