// A sound file as a track: what it says about itself, and the signature that names it in the track storage. Everything
// here blocks while it reads the file; any thread may call it.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "trackvault/tk_shared/track.h"

namespace trackvault::storage {

// A file of a kind that nobody knows is a track, too, without title or length. Without a tag it gets the name of the
// folder that holds it. Fails where the file can't be read.
std::expected<tk_shared::Track, std::error_code> read_track_info(const std::string& path,
                                                                 const std::optional<std::string>& tag = {});

// SHA-1 of three samples of the file and its size: quick, and nearly always another one for another file.
std::expected<std::string, std::error_code> file_signature(const std::string& path);
// SHA-1 of the whole file.
std::expected<std::string, std::error_code> whole_file_signature(const std::string& path);
std::expected<bool, std::error_code> have_same_contents(const std::string& path, const std::string& other_path);

// The audio files below the root's "preload" folder, which is made where it is missing; without those that can't be
// removed from there.
std::vector<std::string> find_preload_files(const std::string& root);

}  // namespace trackvault::storage
