// A storage root: the device's internal directory, or the store's area on the memory card. Both hold
//   tracks/ab/cdef...  the track files; "abcdef..." is a track's signature, 40 lower-case hex digits
//   upload/            files that are being received
//   preload/           audio files that somebody put there, to be taken in as tracks
// Below a root no symbolic link is followed: a card may come from anywhere. Everything here blocks; any thread may
// call.
#pragma once

#include <cstdint>
#include <expected>
#include <initializer_list>
#include <set>
#include <string>
#include <string_view>
#include <system_error>
#include <unordered_set>

#include "trackvault/storage/subsystems/database/file_names.h"

namespace trackvault::storage {

using subsystems::database::FileNames;

// So many bytes stay free, for the database and for what else the device has to write.
inline constexpr std::uint64_t always_free = 1'000'000;
// Beyond those. On the disk of the database's file at least twice its size stays free: the next one, which may have
// grown, is written beside it.
std::expected<std::uint64_t, std::error_code> free_space(const std::string& folder, const std::string& database);

bool is_stored_file_name(std::string_view name);
std::string track_file(std::string_view name);  // "tracks/ab/cdef...", of a stored file name only
std::string track_file_path(const std::string& root, std::string_view name);
bool has_track_file(const std::string& root, std::string_view name);  // a regular file at its place
// All names of which that is true, from the folders alone. A folder that can't be read costs only its own.
std::unordered_set<std::string> stored_file_names(const std::string& root);

// Fails where something else than a folder has that name. The parent must be there.
std::error_code make_folder(const std::string& path);
std::error_code sync_folder(const std::string& path);

// "tracks/ab/cdef...": the regular files in these folders of the root and below them. What can't be looked at is an
// error, which names it.
std::expected<std::set<std::string>, std::string> files_below(const std::string& root,
                                                              std::initializer_list<const char*> folders);

// Leaves only files with these names in "tracks", and empties "upload". Goes on after an error; gives the first.
std::error_code remove_undesired_files(const std::string& root, const FileNames& names);

// The storage service lets others read and write its areas through the group.
void let_group_write(const std::string& folder);

void remove_empty_folders(const std::string& root);
// Removes what the store keeps there, and the root if nothing else is in it.
void remove_everything(const std::string& root);

}  // namespace trackvault::storage
