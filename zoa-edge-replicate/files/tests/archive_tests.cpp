#include <filesystem>
#include <sys/stat.h>

#include "zoa-edge-replicate/files/archives.h"
#include "zoa-edge-replicate/files/file_system.h"
#include "zoa-edge-replicate/files/tests/device.h"

namespace zoa_edge_replicate::files {
namespace {

namespace fs = std::filesystem;
using enum Restore::Kind;
using Archives = DeviceTest;

const std::string pages = "/etc/vereviz/trackvault/static/";

struct Entry {
  std::string path;
  unsigned type = AE_IFREG;
  const char* target = nullptr;  // of a link of either kind
  std::int64_t size = 0;         // of a sparse file, which has this many zeros between its holes
  int zeros = 0;
};

std::string archive_of(const std::vector<Entry>& entries) {
  std::string bytes(1 << 20, '\0');
  std::size_t used = 0;
  const ArchiveWriter writer(archive_write_new());
  archive_write_set_format_pax(writer.get());
  archive_write_open_memory(writer.get(), bytes.data(), bytes.size(), &used);
  for (const auto& [path, type, target, size, zeros] : entries) {
    const ArchiveEntry entry(archive_entry_new());
    archive_entry_set_pathname(entry.get(), path.c_str());
    archive_entry_set_filetype(entry.get(), type);
    if (target) (type == AE_IFLNK ? archive_entry_set_symlink : archive_entry_set_hardlink)(entry.get(), target);
    archive_entry_set_size(entry.get(), size);
    for (int zero = 0; zero < zeros; ++zero) archive_entry_sparse_add_entry(entry.get(), 2 * zero, 1);
    if (size > 0) archive_entry_sparse_add_entry(entry.get(), size, 0);
    EXPECT_EQ(archive_write_header(writer.get(), entry.get()), ARCHIVE_OK);
    if (size > 0) archive_write_data(writer.get(), "", 1);  // the map goes out with the first data; zeros follow
  }
  archive_write_close(writer.get());
  return bytes.substr(0, used);
}

TEST_F(Archives, ASiteComesBackAsItWasWithTheTablesModes) {
  for (const std::size_t track_size : {0, 1, 512, 239616, 1000001}) {
    empty_device();
    write_site("a", track_size);
    const Snapshot site = snapshot();
    const auto [offer, archive] = back_up(get_required_backup_file_paths(WithContent::Yes, WithSettings::Yes));
    EXPECT_EQ(offer.status, Backup::Status::Finished);
    EXPECT_EQ(offer.size, archive.size());
    empty_device();
    EXPECT_EQ(restore(FromLeader, archive), Restore::Status::Finished);
    EXPECT_TRUE(snapshot() == site) << track_size;
  }
  EXPECT_EQ(fs::status(site_settings_path).permissions(), fs::perms(0640));
  EXPECT_EQ(fs::status(card_content_path + std::string("tracks/a")).permissions(), fs::perms(0775));
}

TEST_F(Archives, ABackupFollowsOnlyTheListedLinks) {
  write("/etc/secret", "secret");
  write("/etc/elsewhere/page", "listed");
  fs::create_symlink("/etc/secret", "/etc/elsewhere/link");
  fs::create_symlink("/etc/elsewhere", without_final_slash(pages));
  const auto [offer, archive] = back_up({pages});
  EXPECT_EQ(offer.status, Backup::Status::Finished);
  EXPECT_TRUE(archive.contains("listed"));
  EXPECT_FALSE(archive.contains("secret"));
}

TEST_F(Archives, WhatCannotBeArchivedShowsBeforeTheFirstByteAndIsNotRestored) {
  const std::string folder(124, 'd');  // fills the 155 bytes before the last "/"
  const std::pair<std::string, bool> cases[] = {
      {std::string(100, 'n'), true},
      {std::string(101, 'n'), false},
      {folder.substr(0, 60) + '/' + folder.substr(61) + '/' + std::string(100, 'n'), true},
      {folder.substr(0, 61) + '/' + folder.substr(61) + '/' + std::string(100, 'n'), false},
      {std::string(100, 'd') + "/n", false}};
  for (const auto& [name, fits] : cases) {
    empty_device();
    write(pages + name, "");
    const Backup::Offer offer = back_up({pages}).first;
    EXPECT_EQ(offer.has_failed(), !fits) << name;
    EXPECT_EQ(offer.size != 0, fits) << name;

    empty_device();
    std::vector<Entry> entries{{pages, AE_IFDIR}};
    for (std::size_t end = 0; (end = name.find('/', end)) != name.npos;) {
      entries.push_back({pages + name.substr(0, ++end), AE_IFDIR});
    }
    entries.push_back({pages + name});
    EXPECT_EQ(restore(FromLeader, archive_of(entries)),
              fits ? Restore::Status::Finished : Restore::Status::ForbiddenPath)
        << name;
  }
  EXPECT_EQ(back_up({"/etc/missing"}).first.status, Backup::Status::FileError);
}

TEST_F(Archives, FilesThatChangeUnderABackupFailIt) {
  for (const std::size_t new_size : {0, 100000}) {
    write(pages + "first", std::string(4 * largest_hand_over, 'a'));
    write(pages + "second", std::string(50000, 'b'));
    Backup backup({pages + "first", pages + "second"});
    ASSERT_TRUE(backup.start());
    std::uint64_t received = 0, announced = backup.wait_for_offer().size;
    fs::resize_file(pages + "second", new_size);
    for (Backup::Offer offer; !(offer = backup.wait_for_offer()).piece.empty(); backup.notify_written()) {
      received += offer.piece.size();
    }
    EXPECT_TRUE(backup.offer().has_failed());
    EXPECT_LT(received, announced);
  }
}

TEST_F(Archives, NothingIsWrittenOutsideTheTable) {
  using enum Restore::Status;
  write("/etc/outside/file", "precious");
  fs::create_directory(pages);
  fs::create_directory_symlink("/etc/outside", pages + "link");
  const Snapshot before = snapshot();
  const std::pair<std::string, Restore::Status> cases[] = {
      {archive_of({{"/etc/passwd"}}), ForbiddenPath},
      {archive_of({{pages + "../../../outside/file"}}), ForbiddenPath},
      {archive_of({{"/etc/vereviz/trackvault/db.json.bak"}}), ForbiddenPath},
      {archive_of({{"/etc/vereviz/cuecaster/config.json", AE_IFDIR}}), ForbiddenPath},
      {archive_of({{"/etc/vereviz/trackvault/storage_stash/file"}}), ForbiddenPath},
      {archive_of({{"/var/spool/storage/SD_DISK/areas/trackvault_stash/", AE_IFDIR}}), ForbiddenPath},
      {archive_of({{"/var/spool/storage/SD_DISK/areas/", AE_IFDIR}, {"/var/spool/storage/SD_DISK/areas/a"}}),
       ForbiddenPath},
      {archive_of({{pages + std::string(4096, 'a')}}), ForbiddenPath},
      {archive_of({{pages + ".being-restored/", AE_IFDIR}}), ForbiddenPath},
      {archive_of({{pages + "link/file"}}), WriteError},
      {archive_of({{pages + "link/folder/", AE_IFDIR}}), WriteError},
      {archive_of({{pages + "new", AE_IFLNK, "/etc/outside"}, {pages + "new/file"}}), WriteError},
      {archive_of({{pages + "hard", AE_IFREG, "/etc/outside/file"}, {pages + "pipe", AE_IFIFO}}), Finished},
      {std::string(20000, 'x'), ArchiveError},
      {"", ArchiveError},
  };
  for (const auto& [archive, status] : cases) {
    EXPECT_EQ(restore(FromLeader, archive), status) << archive.c_str();
    EXPECT_EQ(snapshot(), before) << archive.c_str();
  }
  // Where the path leads without links is where the file goes.
  EXPECT_EQ(restore(FromLeader, archive_of({{"etc//vereviz/trackvault/static/link/../page"}})), Finished);
  EXPECT_TRUE(exists(pages + "page"));
}

TEST_F(Archives, ASparseFileIsAsLargeAsABackupCanHoldAndItsMapIsShort) {
  using enum Restore::Status;
  const std::tuple<std::int64_t, int, Restore::Status> cases[] = {
      {1 << 20, 1000, Finished}, {1 << 20, 50000, ArchiveError}, {1LL << 33, 0, ForbiddenPath}};
  for (const auto& [size, zeros, status] : cases) {
    empty_device();
    const std::string archive = archive_of({{pages, AE_IFDIR}, {pages + "sparse", AE_IFREG, nullptr, size, zeros}});
    EXPECT_EQ(restore(FromLeader, archive), status) << size;
    EXPECT_EQ(exists(pages + "sparse") ? fs::file_size(pages + "sparse") : 0, status == Finished ? size : 0);
  }
}

TEST_F(Archives, AnImportNeedsAllOfASiteButItsSettings) {
  write_site("a");
  const std::string with_settings = archive_of_site(WithSettings::Yes), whole = archive_of_site(WithSettings::No);
  fs::remove("/etc/vereviz/zoa-edge-api/db.sqlite");
  EXPECT_EQ(restore(Import, archive_of_site(WithSettings::No)), Restore::Status::ArchiveError);
  EXPECT_EQ(restore(Import, with_settings), Restore::Status::ForbiddenPath);
  EXPECT_EQ(restore(Import, whole), Restore::Status::Finished);
}

TEST_F(Archives, AnArchiveThatIsCutAnywhereFails) {
  write_site("a");
  const std::string whole = archive_of_site(WithSettings::Yes);
  for (std::size_t length = 256; length < whole.find_last_not_of('\0') + 512; length += 256) {
    EXPECT_EQ(restore(FromLeader, whole.substr(0, length)), Restore::Status::ArchiveError) << length;
  }
}

TEST_F(Archives, ARestoreLeavesNoJournalOfAnotherDatabase) {
  write_site("a");
  EXPECT_EQ(restore(FromLeader, archive_of({{"/etc/vereviz/zoa-edge-api/db.sqlite"}})), Restore::Status::Finished);
  EXPECT_FALSE(exists("/etc/vereviz/zoa-edge-api/db.sqlite-wal"));
}

}  // namespace
}  // namespace zoa_edge_replicate::files
