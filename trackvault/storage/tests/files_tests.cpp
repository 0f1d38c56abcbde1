#include <gmock/gmock.h>

#include "fixture.h"
#include "trackvault/storage/settings.h"
#include "trackvault/storage/store_file.h"
#include "trackvault/storage/track_info.h"

namespace trackvault::storage {
namespace {

TEST(TrackInfo, SignatureIsOfThreeSamplesAndTheSize) {
  const audio_common::TemporaryDirectory folder;
  const auto signature = [&](const std::string& content) {
    write_text(folder / "a", content);
    return file_signature(folder / "a").value();
  };
  std::string long_text(10000, 'x');
  for (std::size_t i = 0; i < long_text.size(); ++i) long_text[i] = char('a' + i / 7 % 26);
  // As `sha1sum` says of the samples and the size.
  EXPECT_EQ(signature(""), "05fe405753166f125559e7c9ac558654f107c7e9");
  const std::string samples = long_text.substr(0, 2048) + long_text.substr(2048, 2048) + long_text.substr(6144, 2048) +
                              std::string("\x10\x27\0\0\0\0\0\0", 8);
  write_text(folder / "samples", samples);
  EXPECT_EQ(signature(long_text), whole_file_signature(folder / "samples").value());
  EXPECT_FALSE(file_signature(folder.path()));
  EXPECT_FALSE(file_signature(folder / "missing"));
}

TEST(TrackInfo, ReadsWhatTheFileSays) {
  const std::string path = std::string(SOUND_FILES) + "tone.mp3";
  const auto track = read_track_info(path, "jazz").value();
  EXPECT_EQ(track.filename, "tone.mp3");
  EXPECT_EQ(track.tags, TagSelection{"jazz"});
  EXPECT_TRUE(track.metadata.title);
  EXPECT_EQ(track.duration % 1'000'000'000, 0u);
  EXPECT_EQ(track.size_bytes, fs::file_size(path));
  EXPECT_EQ(read_track_info(path)->tags, TagSelection{"data"});
}

TEST(Settings, OnlyAMissingFileIsMade) {
  const audio_common::TemporaryDirectory folder;
  const std::string path = folder / "settings.json";
  EXPECT_EQ(read_settings_file(path), StorageLocation::Undecided);
  EXPECT_EQ(read_text(path), "{\n  \"storage_location\": \"Undecided\"\n}");
  const std::pair<const char*, StorageLocation> cases[] = {
      {R"({"storage_location": "Internal", "other": 1})", StorageLocation::Internal},
      {R"(["External"])", StorageLocation::External},
      {"{}", StorageLocation::Undecided},
      {"[]", StorageLocation::Undecided},
      {R"({"storage_location": "Internal"} x)", StorageLocation::Undecided},
  };
  for (const auto& [text, location] : cases) {
    write_text(path, text);
    EXPECT_EQ(read_settings_file(path), location) << text;
    EXPECT_EQ(read_text(path), text);
  }
}

// As a card without links, or a store that moved to it during the upload.
TEST(StoreFile, GoesFromOneFileSystemToAnother) {
  const audio_common::TemporaryDirectory folder;
  const std::string root = folder / "root", path = "/dev/shm/storage_test_" + std::to_string(::getpid());
  fs::create_directory(root);
  for (const Original original : {Original::kept, Original::taken}) {
    write_text(path, original == Original::kept ? "one" : "two");
    Track track = read_track_info(path).value();
    EXPECT_FALSE(store_file(root, path, track, original, ""));
    EXPECT_EQ(read_text(track_file_path(root, *track.signature)), original == Original::kept ? "one" : "two");
    EXPECT_EQ(fs::exists(path), original == Original::kept);
  }
  EXPECT_EQ(files_below(root, {"tracks", "upload"})->size(), 2u);
}

TEST(StorageRoot, CleanUpLeavesTheKnownFilesAndFollowsNoLink) {
  const audio_common::TemporaryDirectory folder;
  const std::string root = folder / "root", name(40, 'a'), other = "b" + std::string(39, 'a');
  fs::create_directories(root + "/upload/x/y");
  fs::create_directories(root + "/tracks/aa/folder/deep");
  fs::create_directories(folder / "precious");
  write_text(folder / "precious/file", "1");
  write_text(track_file_path(root, name), "1");
  write_text(root + "/tracks/aa/unknown", "1");
  write_text(root + "/tracks/file", "1");
  fs::create_symlink(folder / "precious", root + "/tracks/ba");
  fs::create_symlink(folder / "precious", root + "/upload/link");
  fs::create_symlink(folder / "precious/file", track_file_path(root, "aa" + std::string(38, 'b')));
  write_text((folder / "precious/") + other.substr(2), "1");

  EXPECT_THAT(stored_file_names(root), testing::ElementsAre(name));
  EXPECT_FALSE(remove_undesired_files(root, FileNames({name, other})));
  EXPECT_EQ(files_below(root, {"tracks", "upload"}).value(), (std::set<std::string>{"tracks/aa/" + name.substr(2)}));
  EXPECT_TRUE(fs::is_empty(root + "/upload"));
  EXPECT_EQ(read_text(folder / "precious/file"), "1");

  EXPECT_TRUE(has_track_file(root, name));
  for (const std::string& wrong : std::vector<std::string>{"../../../../etc/passwd", "", std::string(40, 'A'), other}) {
    EXPECT_FALSE(has_track_file(root, wrong)) << wrong;
  }
  // The card's files may be links to anywhere.
  fs::remove_all(root + "/tracks/aa");
  fs::create_directory_symlink(folder / "precious", root + "/tracks/aa");
  write_text((folder / "precious/") + name.substr(2), "1");
  EXPECT_FALSE(has_track_file(root, name));
}

}  // namespace
}  // namespace trackvault::storage
