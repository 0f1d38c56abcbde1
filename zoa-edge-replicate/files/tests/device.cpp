#include "zoa-edge-replicate/files/tests/device.h"

#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fmt/format.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/syscall.h>

#include "base/tests/support.h"
#include "base/tests/user_namespace.h"

namespace {

std::atomic<int> steps_until_kill = 0;

int step(long call, auto... arguments) {
  if (--steps_until_kill == 0) ::raise(SIGKILL);
  return static_cast<int>(::syscall(call, arguments...));
}

// Before any thread exists.
const bool is_in_own_namespace = base::enter_user_namespace(900, CLONE_NEWNS) && ::chdir("/") == 0;

}  // namespace

// In the place of the C library's, also for the C++ library.
extern "C" {
int renameat(int from_folder, const char* from, int to_folder, const char* to) noexcept {
  return step(SYS_renameat2, from_folder, from, to_folder, to, 0);
}
int rename(const char* from, const char* to) noexcept { return renameat(AT_FDCWD, from, AT_FDCWD, to); }
int unlinkat(int folder, const char* name, int flags) noexcept { return step(SYS_unlinkat, folder, name, flags); }
int remove(const char* path) noexcept {
  return unlinkat(AT_FDCWD, path, 0) == 0 ? 0 : errno == EISDIR ? unlinkat(AT_FDCWD, path, AT_REMOVEDIR) : -1;
}
int mkdirat(int folder, const char* name, mode_t mode) noexcept { return step(SYS_mkdirat, folder, name, mode); }
}

namespace zoa_edge_replicate::files {

namespace fs = std::filesystem;

void DeviceTest::empty_device() {
  // An emulator can make no user namespace, and is started in one.
  static const bool may_mount =
      is_in_own_namespace || (::unshare(CLONE_NEWNS) == 0 &&
                              ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 && ::chdir("/") == 0);
  for (const char* folder : {"/etc", "/var/spool"}) {
    if (may_mount) ::umount2(folder, MNT_DETACH);
    if (!may_mount || ::mount("none", folder, "tmpfs", 0, nullptr) != 0) {
      fmt::print(stderr, "These tests need namespaces.\n");
      std::abort();
    }
  }
  for (const char* name : {"zuzov-idiz", "cuecaster", "trackvault", "zoa-edge-api", "zoa-edge-replicate"}) {
    fs::create_directories(fs::path("/etc/vereviz") / name);
  }
  fs::create_directories("/var/spool/storage/SD_DISK");
}

void DeviceTest::limit_flash(std::size_t bytes) {
  ASSERT_EQ(::mount("none", "/etc", "tmpfs", MS_REMOUNT, fmt::format("size={}", bytes).c_str()), 0);
}

void DeviceTest::write_site(const std::string& name, std::size_t track_size) {
  for (const std::string& path : get_transaction_files()) write(path, name + path);
  write("/etc/vereviz/trackvault/static/page", "static");
  std::string track;
  while (track.size() < track_size) track += std::to_string(track.size());
  write(fmt::format("{}tracks/{}/large", flash_content_path, name), track.substr(0, track_size));
  write(fmt::format("{}tracks/{}/small", card_content_path, name), name);
}

void DeviceTest::write(const std::string& path, const std::string& content) {
  fs::create_directories(fs::path(path).parent_path());
  base::write_text(path, content);
}

Snapshot DeviceTest::snapshot() {
  Snapshot files;
  for (const char* folder : {"/etc", "/var/spool"}) {
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
      if (entry.is_regular_file()) files[entry.path()] = base::read_text(entry.path());
    }
  }
  return files;
}

std::pair<Backup::Offer, std::string> DeviceTest::back_up(const Paths& paths) {
  Backup backup(paths);
  EXPECT_TRUE(backup.start());
  std::string archive;
  for (Backup::Offer offer;; backup.notify_written()) {
    offer = backup.wait_for_offer();
    if (offer.has_failed() || offer.piece.empty()) return {offer, archive};
    archive += offer.piece;
  }
}

std::string DeviceTest::archive_of_site(WithSettings settings) {
  return back_up(get_required_backup_file_paths(WithContent::Yes, settings)).second;
}

Restore::Status DeviceTest::restore(Restore::Kind kind, std::string_view archive) {
  bool has_room = true;
  Restore restore(
      kind, [&] { has_room = true; }, [] {});
  EXPECT_TRUE(restore.start());
  for (std::size_t at = 0; at < archive.size(); at += 8000) {
    has_room = restore.process_chunk(archive.substr(at, 8000));
    while (!has_room && !restore.is_done()) g_main_context_iteration(nullptr, true);
  }
  restore.end_of_data();
  while (!restore.is_done()) g_main_context_iteration(nullptr, true);
  return restore.status();
}

bool DeviceTest::is_killed_at(int step, const std::function<void()>& work) {
  const base::Outcome outcome = base::in_child([&] {
    steps_until_kill = step;
    work();
  });
  const bool is_killed = WIFSIGNALED(outcome.status) && WTERMSIG(outcome.status) == SIGKILL;
  EXPECT_TRUE(is_killed || outcome.status == 0) << outcome.err;
  return is_killed;
}

}  // namespace zoa_edge_replicate::files
