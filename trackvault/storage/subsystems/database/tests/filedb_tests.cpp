#include <boost/asio/io_context.hpp>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "base/files.h"
#include "base/tests/support.h"
#include "trackvault/storage/subsystems/database/filedb.h"
#include "trackvault/storage/subsystems/database/upgrade.h"

namespace trackvault::storage::subsystems::database {
namespace {

namespace fs = std::filesystem;
using audio_common::Task;

class FileDBTest : public ::testing::Test {
 protected:
  void run(Task<> task) {
    audio_common::asio::co_spawn(io, std::move(task), [](std::exception_ptr error) {
      if (error) std::rethrow_exception(error);
    });
    io.restart();
    io.run();
  }
  std::string upgrade() const {
    const auto upgraded = upgrade_database(path);
    return upgraded ? "" : upgraded.error();
  }
  void write(std::string_view text) { std::ofstream(path) << text; }
  std::string read(const fs::path& file) const { return base::read_file(file).value_or("(none)"); }

  const base::TemporaryDirectory temporary;
  const fs::path folder = temporary.path(), path = folder / "db.json";
  audio_common::asio::io_context io;
};

TEST_F(FileDBTest, IsOnDiskWhenSyncEnds) {
  FileDB db(io.get_executor(), path, load(path));
  const auto sync = [](FileDB& db) -> Task<> {
    const auto written = co_await db.sync();
    EXPECT_TRUE(written);
  };
  run(sync(db));
  EXPECT_TRUE(fs::exists(path)) << "also a new site's content";
  db.database.insert_player("p", {});
  run(sync(db));
  EXPECT_EQ(json::compact(load(path).content), json::compact(db.database.content()));
  const std::string text = read(path);
  EXPECT_TRUE(text.starts_with(R"({"allowApiCallsOverExternalMqtt":false,"defaultProxy":null,"players":{"p":{)"))
      << text;
  EXPECT_TRUE(text.ends_with(R"(,"tracks":{},"triggerActions":{},"version":6})")) << text;
}

TEST_F(FileDBTest, ChangeDuringAWriteIsWrittenNext) {
  FileDB db(io.get_executor(), path, load(path));
  const auto insert_and_sync = [](FileDB& db, fs::path path, std::string id) -> Task<> {
    db.database.insert_player(id, {});
    const auto written = co_await db.sync();
    EXPECT_TRUE(written);
    EXPECT_TRUE(load(path).content.players.contains(id));
  };
  std::exception_ptr error;
  for (const char* id : {"a", "b", "c"}) {
    audio_common::asio::co_spawn(io, insert_and_sync(db, path, id), [&](std::exception_ptr e) { error = e; });
    io.poll();  // the write begins; the next change comes before it has ended
  }
  io.run();
  EXPECT_FALSE(error);
}

TEST_F(FileDBTest, FailedWriteIsTriedAgain) {
  FileDB db(io.get_executor(), folder / "later" / "db.json", load(path));
  db.database.insert_player("p", {});
  run([](FileDB& db, fs::path folder) -> Task<> {
    const auto failed = co_await db.sync();
    EXPECT_FALSE(failed);
    fs::create_directory(folder / "later");
    const auto written = co_await db.sync();
    EXPECT_TRUE(written);
  }(db, folder));
  EXPECT_TRUE(load(folder / "later" / "db.json").content.players.contains("p"));
}

TEST_F(FileDBTest, UnreadableFileIsKept) {
  write("{\"version\":6");
  FileDB db(io.get_executor(), path, load(path));
  EXPECT_EQ(db.database.content().tracklists.size(), 3);
  EXPECT_TRUE(db.has_set_aside_file());
  write("[]");
  load(path);
  EXPECT_EQ(read(folder / "db.json.unreadable-1"), "{\"version\":6");
  EXPECT_EQ(read(folder / "db.json.unreadable-2"), "[]");

  fs::create_directory(folder / ".atomicwriteAbc123");
  std::ofstream(folder / ".atomicwriteAbc123/tmpfile.tmp") << "killed while it was writ";
  run([](FileDB& db) -> Task<> {
    co_await db.delete_files();
    db.database.insert_player("p", {});
    co_await db.sync();
  }(db));
  EXPECT_TRUE(fs::is_empty(folder)) << "a deleted site's database is written no more";
}

TEST_F(FileDBTest, FirstVersionIsUpgraded) {
  write(R"({"players":{"p":{"clientData":{},"tags":["x"]}},"streams":{},"defaultProxy":null,
    "tracks":{"k1":{"filename":"a","tags":{"Specific":["t"]},"duration":1}},
    "tracklists":{"music":{"tags":{"Specific":["music"]},"library":true,"rows":[{"id":"6f2ba2ae-ea61-5198-b324-1ac5092b91c5","trackId":"k1"}]},
                  "advertisements":{"tags":{"Specific":["t"]},"library":false,"rows":[]}},
    "triggerActions":{"q":{"clientData":{},"action":{"QueueAndSetPlaying":{"newRows":[{"trackId":"k1"}],"target":{"kind":"Last"}}}},
                      "s":{"clientData":{},"action":{"PlayTracklistSlotThenPause":{"id":"advertisements","order":"Shuffle","rowId":null}}}}})");
  EXPECT_EQ(upgrade(), "");
  const std::string upgraded = read(path);
  const FullDB db = load(path).content;
  ASSERT_EQ(db.tracks.size(), 1) << upgraded;
  const TrackId id{audio_common::named_uuid({}, "k1")};
  EXPECT_EQ(db.tracks.at(id)->signature, "k1");
  EXPECT_EQ(db.tracklists.at(audio_common::music_tracklist)->rows.at(0).track_id, id);
  EXPECT_EQ(db.tracklists.at(audio_common::music_tracklist)->default_order, TracklistOrder::Linear);
  EXPECT_EQ(db.tracklists.at(audio_common::advertisements_tracklist)->default_order, TracklistOrder::Shuffle);
  EXPECT_EQ(std::get<InsertRowsParams>(db.trigger_actions.at("q")->action).new_rows.at(0).track_id, id);
  EXPECT_EQ(std::get<PlayTracklist>(db.trigger_actions.at("s")->action).number_of_tracks, 1);

  EXPECT_EQ(upgrade(), "");
  EXPECT_EQ(read(path), upgraded);
  write(R"({"version":7})");
  EXPECT_EQ(upgrade(), R"(UpgradeError { msg: "Downgrade from version 7 is not supported." })");
}

}  // namespace
}  // namespace trackvault::storage::subsystems::database
