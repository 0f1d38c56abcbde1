#include <filesystem>
#include <sys/mount.h>
#include <sys/resource.h>

#include "base/tests/support.h"
#include "zoa-edge-replicate/files/config_transaction.h"
#include "zoa-edge-replicate/files/file_system.h"
#include "zoa-edge-replicate/files/tests/device.h"

namespace zoa_edge_replicate::files {
namespace {

namespace fs = std::filesystem;
using enum Sequence;

constexpr const char* card_stash = "/var/spool/storage/SD_DISK/areas/trackvault_stash";

bool perform(Sequence sequence) { return config_transaction_perform_sequence(sequence); }

class Transaction : public DeviceTest {
 protected:
  Transaction() {
    write_site("new", 100000);
    archive_ = archive_of_site(WithSettings::Yes);
    new_ = snapshot();
    reset_to_old_site();
    old_ = snapshot();
  }

  static void reset_to_old_site() {
    empty_device();
    write_site("old");
  }
  bool replace_site() {
    return perform(Begin) && restore(Restore::Kind::FromLeader, archive_) == Restore::Status::Finished;
  }
  static void boot() {
    EXPECT_FALSE(config_transaction_misses_card());
    EXPECT_TRUE(config_transaction_file_exists() ? perform(Revert) : config_transaction_remove_leftovers());
  }

  // Without what a kill may leave that does no harm.
  static Snapshot site() {
    Snapshot files = snapshot();
    std::erase_if(
        files, [](const auto& file) { return file.first.ends_with(".partial") || file.first.starts_with(card_stash); });
    std::erase_if(files, [](const auto& file) { return file.first.contains("static/."); });
    return files;
  }

  std::string archive_;
  Snapshot old_, new_;
};

TEST_F(Transaction, AKillAtAnyStepLeavesTheOldSiteOrTheNewOne) {
  int olds = 0, news = 0;
  for (int step = 1; is_killed_at(step, [&] { replace_site() && perform(Commit); }); ++step) {
    boot();
    ASSERT_EQ(site(), news > 0 || site() == new_ ? new_ : old_) << step;
    ++(site() == new_ ? news : olds);
    ASSERT_TRUE(replace_site() && perform(Commit)) << step;
    ASSERT_EQ(site(), new_) << step;
    reset_to_old_site();
  }
  EXPECT_EQ(snapshot(), new_);
  EXPECT_GT(olds, 20);
  EXPECT_GT(news, 4);
}

TEST_F(Transaction, AKillAtAnyStepOfTheRevertLosesNothing) {
  int step = 1;
  for (;; ++step) {
    reset_to_old_site();
    ASSERT_TRUE(replace_site());
    write("/etc/vereviz/zoa-edge-api/transactions.sqlite", "of the new site");
    const bool was_killed = is_killed_at(step, boot);
    boot();
    ASSERT_EQ(snapshot(), old_) << step;
    if (!was_killed) break;
  }
  EXPECT_GT(step, 30);
  EXPECT_EQ(fs::status("/etc/vereviz/trackvault/db.json").permissions(), fs::perms(0660));
}

TEST_F(Transaction, ADiskThatFillsUpLosesNothing) {
  const auto space = fs::space("/etc");
  for (std::size_t room = 0;; room += 4096) {
    reset_to_old_site();
    limit_flash(space.capacity - space.free + room);
    const bool was_replaced = replace_site();
    boot();
    ASSERT_EQ(snapshot(), old_) << room;
    if (was_replaced) break;
  }
}

TEST_F(Transaction, TheRevertHasRoomWhateverHasFilledTheDisk) {
  write("/etc/vereviz/trackvault/db.json", std::string(500000, 'd'));
  Snapshot expected = snapshot();
  limit_flash(2 << 20);
  ASSERT_TRUE(replace_site());
  write("/etc/filler", std::string(2 << 20, 'f'));
  EXPECT_TRUE(perform(Revert));
  fs::remove("/etc/filler");
  EXPECT_TRUE(snapshot() == expected);
}

TEST_F(Transaction, TheRevertRemovesATreeDeeperThanThereAreDescriptors) {
  ASSERT_TRUE(replace_site());
  std::string folder = flash_content_path;
  for (int depth = 0; depth < 100; ++depth) folder += "d/";
  write(folder + "file", "deep");
  const base::Outcome outcome = base::in_child([] {
    constexpr rlimit few{64, 64};
    ::_exit(::setrlimit(RLIMIT_NOFILE, &few) == 0 && perform(Revert) ? 0 : 1);
  });
  EXPECT_EQ(outcome.status, 0) << outcome.err;
  EXPECT_EQ(snapshot(), old_);
}

TEST_F(Transaction, ASecondBeginTouchesNothing) {
  ASSERT_TRUE(replace_site());
  const Snapshot open = snapshot();
  EXPECT_FALSE(perform(Begin));
  EXPECT_EQ(snapshot(), open);
}

TEST_F(Transaction, AFailedRevertCanBeRepeatedAndExposesNoAudioMeanwhile) {
  ASSERT_TRUE(replace_site());
  write("/etc/vereviz/trackvault/.being-restored/in the way", "");
  EXPECT_FALSE(perform(Revert));
  EXPECT_FALSE(exists(flash_content_path));
  fs::remove_all("/etc/vereviz/trackvault/.being-restored");
  EXPECT_TRUE(perform(Revert));
  EXPECT_EQ(snapshot(), old_);
}

TEST_F(Transaction, ACardThatFailsTheRevertDoesNotKeepTheFlashFromComingBack) {
  const auto on_flash = [](Snapshot files) {
    std::erase_if(files, [](const auto& file) {
      return file.first.starts_with(card_areas_path) || file.first.contains("zoa-edge-replicate");
    });
    return files;
  };
  ASSERT_TRUE(replace_site());
  ASSERT_EQ(::mount(card_content_path, card_content_path, nullptr, MS_BIND, nullptr), 0);
  EXPECT_FALSE(perform(Revert));
  EXPECT_EQ(on_flash(snapshot()), on_flash(old_));
  ::umount(card_content_path);
  EXPECT_TRUE(perform(Revert));
  EXPECT_EQ(snapshot(), old_);
}

TEST_F(Transaction, ContentThatCannotBeMovedFailsTheBegin) {
  for (const char* content : {card_content_path, flash_content_path}) {
    ASSERT_EQ(::mount(content, content, nullptr, MS_BIND, nullptr), 0);
    EXPECT_FALSE(perform(Begin));
    EXPECT_EQ(snapshot(), old_);
    ::umount(content);
  }
}

TEST_F(Transaction, AStashOnACardThatMissedTheRevertIsKept) {
  write(card_stash + std::string("/only copy"), "second");
  write(card_stash + std::string("_1/only copy"), "first");
  ASSERT_TRUE(replace_site() && perform(Commit));
  EXPECT_EQ(snapshot()[card_stash + std::string("_1/only copy")], "first");
  EXPECT_EQ(snapshot()[card_stash + std::string("_2/only copy")], "second");
}

TEST_F(Transaction, ADeviceWithoutASiteIsEmptyAgainAfterTheRevert) {
  empty_device();
  ASSERT_TRUE(replace_site() && perform(Revert));
  EXPECT_EQ(snapshot(), (Snapshot{{"/etc/vereviz/trackvault/static/page", "static"}}));
}

TEST_F(Transaction, NothingHalfWrittenOutlivesASite) {
  constexpr const char* half_written = "/etc/vereviz/trackvault/.atomicwriteAbc123/tmpfile.tmp";
  ASSERT_TRUE(replace_site());
  write(half_written, "password");
  EXPECT_TRUE(perform(Revert));
  EXPECT_FALSE(exists(half_written));

  write(half_written, "password");
  EXPECT_TRUE(purge_leader_conf_files_blocking());
  EXPECT_FALSE(exists(half_written));
}

}  // namespace
}  // namespace zoa_edge_replicate::files
