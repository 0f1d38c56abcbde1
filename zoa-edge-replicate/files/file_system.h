// What the operations on the site's files share. All of it blocks; any thread.
#pragma once

#include <cerrno>
#include <expected>
#include <string>
#include <string_view>
#include <system_error>

#include "jansson_support/jansson_support.h"

namespace zoa_edge_replicate::files {

// The most that a worker and the main loop hand each other at a time.
inline constexpr std::size_t largest_hand_over = 256 << 10;

inline std::string errno_text() { return std::generic_category().message(errno); }

std::string without_final_slash(std::string_view path);
bool exists(const std::string& path);

// A file or an empty directory; true when it is gone. A failure is logged.
bool remove_file_if_exists(const std::string& path);

// Of any depth, with the same few descriptors, and without following a link. A failure is logged.
bool remove_tree(const std::string& path);

// Null after a log line.
jansson_support::Json read_json_file(const std::string& path);

// Writes out the file systems on which the site lies, and no others. A failure is logged.
bool flush();

}  // namespace zoa_edge_replicate::files
