// What an import keeps of this device's own site for the upgrade script: "original_settings.json" and
// "original_data_store.json". They exist only while an import runs; the transaction has copies of its own. Blocking.
#pragma once

#include <expected>
#include <string>
#include <string_view>

namespace zoa_edge_replicate::files {

// A failure is logged, and its text is for the client.
std::expected<void, std::string> set_original_files_aside();

// `occasion` ends the warning about a failure.
void remove_original_files(std::string_view occasion);

}  // namespace zoa_edge_replicate::files
