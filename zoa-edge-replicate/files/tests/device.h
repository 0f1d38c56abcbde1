// A device's folders for a test, in a mount namespace that is the test program's own.
#pragma once

#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <string>

#include "zoa-edge-replicate/files/backup.h"
#include "zoa-edge-replicate/files/restore.h"

namespace zoa_edge_replicate::files {

// Path and content of every file.
using Snapshot = std::map<std::string, std::string>;

class DeviceTest : public testing::Test {
 protected:
  DeviceTest() { empty_device(); }

  static void empty_device();
  static void limit_flash(std::size_t bytes);
  // A leader's files with audio on the flash and on the card, all marked with `name`; one track is of this size.
  static void write_site(const std::string& name, std::size_t track_size = 1000);
  static void write(const std::string& path, const std::string& content);
  static Snapshot snapshot();

  // What the consumer got, also where the backup failed.
  static std::pair<Backup::Offer, std::string> back_up(const Paths& paths);
  static std::string archive_of_site(WithSettings settings);
  static Restore::Status restore(Restore::Kind kind, std::string_view archive);

  // In a process that is killed before its n-th rename, deletion or mkdir. False when it ended before that.
  static bool is_killed_at(int step, const std::function<void()>& work);
};

}  // namespace zoa_edge_replicate::files
