#include "fixture.h"

namespace trackvault::storage {
namespace {

// Two of these with the same size have the same signature: the difference lies where no sample is taken.
std::string big_file(char difference) {
  std::string content(10000, 'x');
  content[5000] = difference;
  return content;
}

TEST_F(StorageTest, ConfirmedUploadsOutliveACrashAndOthersLeaveNothing) {
  start();
  const auto tracks = upload({"one", "two"});
  ASSERT_EQ(tracks.size(), 2u);
  EXPECT_EQ(tracks[0].track.filename, "song.mp3");
  EXPECT_EQ(tracks[0].bytes, 3u);
  EXPECT_EQ(read_text(folder / "settings.json"), "{\n  \"storage_location\": \"Internal\"\n}");
  write_text(internal + "/upload/half", "ha");
  write_text(internal + "/tracks/00", "lost");

  crash();
  EXPECT_EQ(stored(tracks[0].track), "one");
  EXPECT_EQ(stored(tracks[1].track), "two");
  EXPECT_EQ(count_files(internal), 2u);
  wait_for([&] { return storage->track_states().size() == 2; });
  wait_for([&] { return read_text(folder / "tracks_status.json") == json::compact(storage->track_states()); });

  // A lost decision is seen from the files.
  write_text(folder / "settings.json", "");
  crash();
  EXPECT_EQ(storage->location(), StorageLocation::Internal);
}

TEST_F(StorageTest, ADamagedDatabaseCostsNoFile) {
  start();
  const auto tracks = upload({"one"});
  stop();
  write_text(folder / "db.json", "{");
  start();
  EXPECT_TRUE(db().database.tracks().empty());
  EXPECT_EQ(stored(tracks[0].track), "one");
}

TEST_F(StorageTest, TheSameFileIsStoredOnceADifferentOneNeverDropped) {
  start();
  const auto first = upload({big_file('a')}, "rock"), again = upload({big_file('a')}, "pop");
  const auto other = upload({big_file('b')}), other_again = upload({big_file('b')});
  EXPECT_EQ(again[0].track_id, first[0].track_id);
  EXPECT_EQ(again[0].track.tags, (TagSelection{"rock", "pop"}));
  EXPECT_NE(other[0].track_id, first[0].track_id);
  EXPECT_EQ(other_again[0].track_id, other[0].track_id);
  EXPECT_EQ(stored(first[0].track), big_file('a'));
  EXPECT_EQ(stored(other[0].track), big_file('b'));
  EXPECT_EQ(count_files(internal), 2u);
}

TEST_F(StorageTest, AFileThatCannotBeStoredCostsNoOther) {
  start();
  const UploadDirResult prepared = storage->prepare_upload(0);
  const std::string good = std::get<upload_dir::Ready>(prepared).path + "/good";
  write_text(good, "good");
  run(io, [&]() -> Task<> {
    std::vector<UploadedFile> files{{"a.mp3", "x", folder / "missing", 1}, {"b.mp3", "x", good, 4}};
    const auto added = co_await storage->add_tracks(std::move(files));
    EXPECT_FALSE(added->at(0).track_id);
    EXPECT_EQ(added->at(0).track.filename, "a.mp3");
    EXPECT_TRUE(added->at(1).track_id);
  }());
}

TEST_F(StorageTest, AFileGoesWithItsLastTrack) {
  start();
  Track track = upload({"one"})[0].track;
  const std::string signature = *track.signature;
  const TrackId second = db().database.add_track(TrackId{audio_common::random_uuid()}, track).id;
  const auto remove = [&](const TrackId& id) {
    const auto deletion = db().database.remove_tags(track.tags, {id});
    publish_changes(storage->remove_tracks(deletion->tracks));
  };
  remove(*db().database.track_with_signature(signature) == second ? db().database.tracks().begin()->first : second);
  wait_for([&] { return read_text(folder / "tracks_status.json") == json::compact(storage->track_states()); });
  EXPECT_EQ(stored(track), "one");
  published.clear();
  const TrackId last = db().database.tracks().begin()->first;
  remove(last);
  wait_for([&] { return count_files(internal) == 0; });
  const std::string id = text(last.uuid);
  EXPECT_EQ(published, fmt::format("{{\"state\":{{\"tracks\":{{\"{0}\":null}}}}}}\n"
                                   "{{\"db\":{{\"tracks\":{{\"{0}\":null}}}}}}\n",
                                   id));
  EXPECT_EQ(read_text(folder / "db.json").find(signature), std::string::npos);
}

TEST_F(StorageTest, PreloadedFilesBecomeTracks) {
  write_text(folder / "settings.json", R"({"storage_location": "Internal"})");
  fs::create_directories(internal + "/preload/jazz");
  write_text(internal + "/preload/jazz/a.mp3", "a");
  write_text(internal + "/preload/b.ogg", "b");
  write_text(internal + "/preload/c.MP3", "c");
  fs::create_symlink(folder / "settings.json", internal + "/preload/d.mp3");
  start();
  wait_for([&] { return db().database.tracks().size() == 2 && !fs::exists(internal + "/preload/b.ogg"); });
  EXPECT_EQ(count_files(internal), 3u);
  std::set<std::string> tags;
  for (const auto& [id, track] : db().database.tracks())
    tags.insert(track->tags.tags().begin(), track->tags.tags().end());
  EXPECT_EQ(tags, (std::set<std::string>{"jazz", "preload"}));
  crash();
  EXPECT_EQ(db().database.tracks().size(), 2u);
  EXPECT_EQ(count_files(internal), 3u);
}

TEST_F(StorageTest, ReservationsCountAndOneMegabyteStaysFree) {
  start();
  fs::create_directories(internal);
  const std::uint64_t free = free_space(internal, db().file_path()).value();
  EXPECT_TRUE(std::holds_alternative<upload_dir::NotEnoughSpace>(storage->prepare_upload(UINT64_MAX)));
  EXPECT_TRUE(std::holds_alternative<upload_dir::Ready>(storage->prepare_upload(free / 3 * 2)));
  EXPECT_TRUE(std::holds_alternative<upload_dir::NotEnoughSpace>(storage->prepare_upload(free / 3 * 2)));
  storage->release_reserved_space(free / 3 * 2);
  EXPECT_TRUE(std::holds_alternative<upload_dir::Ready>(storage->prepare_upload(free / 3 * 2)));
  EXPECT_EQ(published, "{\"device\":{\"storageLocation\":\"Internal\"}}\n");
}

TEST_F(StorageTest, TheCardComesAndGoes) {
  fs::create_directories(card + "/tracks/00");
  write_text(card + "/tracks/00/unknown", "x");
  start();
  insert_card();
  EXPECT_EQ(storage->location(), StorageLocation::External);
  EXPECT_EQ(count_files(card), 0u);
  const auto tracks = upload({"one"});
  EXPECT_EQ(count_files(card), 1u);
  insert_card();  // said again
  told.clear();

  fs::rename(card, folder / "pulled");
  storage->on_card_absent();
  EXPECT_FALSE(storage->is_available());
  EXPECT_EQ(stored(tracks[0].track), "StorageUnavailableAtTheMoment");
  EXPECT_FALSE(storage->track_states().begin()->second.available);
  EXPECT_TRUE(upload({"two"}).empty());

  fs::rename(folder / "pulled", card);
  insert_card();
  EXPECT_EQ(told, "skip restart ");
  EXPECT_EQ(stored(tracks[0].track), "one");
  wait_for([&] { return storage->track_states().begin()->second.available; });
}

TEST_F(StorageTest, MigrationLosesNothing) {
  start();
  EXPECT_EQ(migrate().substr(0, 20), "StorageNotAvailable:");
  const auto tracks = upload({"one", "two"});
  write_text(internal + "/users own.txt", "keep");
  fs::create_directories(internal + "/preload");
  write_text(internal + "/preload/three.mp3", "three");

  // The card is no folder: nothing can be written there.
  write_text(card, "");
  insert_card();
  EXPECT_EQ(migrate().substr(0, 8), "IOError:");
  EXPECT_EQ(storage->location(), StorageLocation::Internal);
  EXPECT_EQ(stored(tracks[1].track), "two");

  fs::remove(card);
  fs::create_directory(card);
  EXPECT_EQ(migrate(), "");
  EXPECT_EQ(read_text(folder / "settings.json"), "{\n  \"storage_location\": \"External\"\n}");
  EXPECT_EQ(stored(tracks[0].track), "one");
  EXPECT_FALSE(fs::exists(internal + "/tracks"));
  EXPECT_EQ(read_text(internal + "/users own.txt"), "keep");
  wait_for([&] { return db().database.tracks().size() == 3; });
  EXPECT_EQ(migrate().substr(0, 16), "AlreadyExternal:");
}

TEST_F(StorageTest, TheStoreGoesOnDuringAMigration) {
  start();
  std::vector<std::string> contents;
  for (int i = 0; i < 20; ++i) contents.push_back("song " + std::to_string(i));
  auto tracks = upload(contents);
  fs::create_directory(card);
  insert_card();
  audio_common::Tasks client(io.get_executor());
  const auto begin = [&](std::string& outcome) {
    client.spawn([](DeviceStorage& storage, std::string& outcome) -> Task<> {
      const auto migrated = co_await storage.migrate_to_external();
      outcome = migrated ? "done" : migrated.error().reason;
    }(*storage, outcome));
    io.restart();
    while (!fs::exists(card + "/tracks")) io.run_one();  // no further than that
  };

  std::string outcome;
  begin(outcome);
  storage->on_card_absent();
  wait_for([&] { return !outcome.empty(); });
  EXPECT_EQ(outcome, "IOError");
  EXPECT_EQ(storage->location(), StorageLocation::Internal);

  fs::remove_all(card + "/tracks");
  insert_card();
  begin(outcome);
  EXPECT_EQ(migrate().substr(0, 13), "InvalidState:");
  run(io, client.stop());  // the client leaves
  tracks.push_back(upload({"late"})[0]);
  contents.push_back("late");
  wait_for([&] { return storage->location() == StorageLocation::External; });
  for (std::size_t i = 0; i < tracks.size(); ++i) EXPECT_EQ(stored(tracks[i].track), contents[i]);
  wait_for([&] { return !fs::exists(internal + "/tracks"); });
}

// Root may do everything.
class UnprivilegedStorageTest : public StorageTest {
 protected:
  void SetUp() override {
    if (is_root_ && (::chown(folder.path().c_str(), 1, -1) != 0 || ::seteuid(1) != 0)) {
      GTEST_SKIP() << "there is no other user here";
    }
  }
  void TearDown() override {
    StorageTest::TearDown();
    EXPECT_TRUE(!is_root_ || ::seteuid(0) == 0);
  }

 private:
  const bool is_root_ = ::geteuid() == 0;
};

// It would come back whenever it is deleted here.
TEST_F(UnprivilegedStorageTest, APreloadedFileThatCannotBeRemovedIsNotTakenIn) {
  write_text(folder / "settings.json", R"({"storage_location": "Internal"})");
  fs::create_directories(internal + "/preload/closed/open");
  write_text(internal + "/preload/closed/a.mp3", "a");
  write_text(internal + "/preload/closed/open/b.mp3", "b");
  fs::permissions(internal + "/preload/closed", fs::perms::owner_read | fs::perms::owner_exec);
  start();
  wait_for([&] { return !fs::exists(internal + "/preload/closed/open/b.mp3"); });
  EXPECT_EQ(db().database.tracks().size(), 1u);
  EXPECT_EQ(count_files(internal), 2u);
  fs::permissions(internal + "/preload/closed", fs::perms::owner_all);
}

TEST_F(UnprivilegedStorageTest, OnlyTrackFilesThatCannotBeLookedAtHoldAMigrationUp) {
  start();
  const Track track = upload({"one"})[0].track;
  fs::create_directories(internal + "/preload/closed");
  fs::permissions(internal + "/preload/closed", fs::perms::none);
  write_text(internal + "/preload/closed.mp3", "two");
  fs::permissions(internal + "/preload/closed.mp3", fs::perms::none);
  fs::create_directory(card);
  insert_card();
  const fs::path file = track_file_path(internal, *track.signature);
  for (const fs::path& closed : {file.parent_path(), file.parent_path().parent_path(), fs::path(internal)}) {
    fs::permissions(closed, fs::perms::owner_read);  // names, and nothing else
    const std::string error = migrate();
    EXPECT_EQ(error.substr(0, 8), "IOError:") << closed;
    EXPECT_NE(error.find(": tracks"), error.npos) << error;
    fs::permissions(closed, fs::perms::owner_all);
  }
  EXPECT_EQ(migrate(), "");
  EXPECT_EQ(stored(track), "one");
  EXPECT_EQ(count_files(card), 1u);
  fs::permissions(internal + "/preload/closed", fs::perms::owner_all);
}

// Another file may get a deleted one's name before the move ends.
TEST_F(StorageTest, FilesThatAreDeletedOrReplacedDuringAMigrationAreSoOnTheCard) {
  start();
  const auto same_names = [](char difference, std::size_t count) {
    std::vector<std::string> contents(count, big_file(difference));
    for (std::size_t i = 0; i < contents.size(); ++i) contents[i][0] = char('a' + i);
    return contents;
  };
  std::vector<std::string> others;
  for (int i = 0; i < 60; ++i) others.push_back("song " + std::to_string(i));
  upload(others);
  std::set<TrackId> replaced;
  for (const auto& track : upload(same_names('a', 20), "replaced")) replaced.insert(*track.track_id);
  fs::create_directory(card);
  insert_card();
  audio_common::Tasks client(io.get_executor());
  client.spawn([](DeviceStorage& storage) -> Task<> { co_await storage.migrate_to_external(); }(*storage));
  wait_for([&] { return count_files(card) > 10; });

  const auto deletion = db().database.remove_tags({"replaced"}, replaced);
  publish_changes(storage->remove_tracks(deletion->tracks));
  wait_for([&] { return count_files(internal) <= others.size(); });
  const auto contents = same_names('b', 10);
  const auto tracks = upload(contents, "replaced");
  run(io, client.wait());
  EXPECT_EQ(storage->location(), StorageLocation::External);
  for (std::size_t i = 0; i < tracks.size(); ++i) EXPECT_EQ(stored(tracks[i].track), contents[i]);
  EXPECT_EQ(count_files(card), others.size() + tracks.size());
}

TEST_F(StorageTest, ADeletedSiteLeavesNothingOfTheStore) {
  start();
  upload({"one"});
  write_text(internal + "/users own.txt", "keep");
  insert_card();
  run(io, storage->delete_files());
  EXPECT_TRUE(upload({"two"}).empty());
  EXPECT_FALSE(fs::exists(folder / "settings.json"));
  EXPECT_EQ(std::distance(fs::directory_iterator(internal), {}), 1);
}

}  // namespace
}  // namespace trackvault::storage
