// The routes with a real store on a real disk; only the socket is missing.
#include <filesystem>
#include <gmock/gmock.h>
#include <set>

#include "http/route.h"
#include "http/tests/staying_caller.h"
#include "http/tests/support.h"
#include "trackvault/content_store/tests/fixture.h"
#include "trackvault/storage/device_storage.h"
#include "trackvault/tk_webserver/web_server.h"

namespace trackvault::tk_webserver {

namespace fs = std::filesystem;
using testing::HasSubstr;

// Arrives a few bytes at a time, and notes what lies in the upload folder meanwhile.
class SlowBody final : public http::Body {
 public:
  SlowBody(std::string text, std::string folder) : text_(std::move(text), 10), folder_(std::move(folder)) {}
  Task<std::expected<std::size_t, std::string>> read_some(std::span<char> to) override {
    is_read = true;
    std::error_code none;
    for (const auto& entry : fs::recursive_directory_iterator(folder_, none)) {
      if (entry.is_regular_file()) extensions.insert(entry.path().extension());
    }
    return text_.read_some(to);
  }
  std::optional<std::uint64_t> announced_length() const override { return std::nullopt; }

  bool is_read = false;
  std::set<std::string> extensions;

 private:
  http::tests::TextBody text_;
  std::string folder_;
};

class Routes : public testing::Test {
 protected:
  void SetUp() override {
    tk_shared::reveal_credentials = true;  // as in the program
    audio_common::run(io, store.track_storage().open());
  }
  void TearDown() override { audio_common::run(io, store.stop()); }

  // "200 text", or what a file holds.
  std::string ask(std::string method, std::string path, SlowBody& body, http::Headers headers = {}) {
    http::Request request{.method = std::move(method),
                          .path = std::move(path),
                          .headers = std::move(headers),
                          .body = body,
                          .caller = http::staying_caller};
    std::string answer;
    audio_common::run(io, [&]() -> Task<> {
      const http::Response response = co_await http::answer(table, request);
      answer = std::to_string(response.status) + " ";
      if (const auto* text = std::get_if<std::string>(&response.body)) answer += *text;
      reply_headers = response.headers;
    }());
    return answer;
  }
  std::string ask(std::string method, std::string path, std::string text = "") {
    SlowBody body(std::move(text), "");
    return ask(std::move(method), std::move(path), body);
  }

  std::string upload(SlowBody& body, std::string length = "1000", http::Headers more = {}) {
    more.add("content-type", "multipart/form-data; boundary=\"b b\"");
    more.add("content-length", std::move(length));
    return ask("POST", "/upload/My%20Music", body, std::move(more));
  }
  static std::string part(std::string_view disposition, std::string_view content) {
    return fmt::format("--b b\r\nContent-Disposition: form-data; name=\"file\"{}\r\n\r\n{}\r\n", disposition, content);
  }
  // Whatever became of it, an upload leaves nothing behind.
  void expect_tidy() {
    for (int i = 0; i < 3000 && !fs::is_empty(uploads); ++i) ::usleep(10'000);
    EXPECT_TRUE(fs::is_empty(uploads));
  }

  audio_common::asio::io_context io{1};
  audio_common::TemporaryDirectory folder;
  const std::string uploads = folder / "internal/upload";
  content_store::FakePlayers players;
  Trackvault store{io.get_executor(),
                   {.content = tk_shared::FullDB::fresh()},
                   {.make_track_storage =
                        [this](storage::StoreAccess& access) {
                          const storage::DevicePaths paths{folder / "internal", folder / "settings.json",
                                                           folder / "tracks_status.json"};
                          return std::make_unique<storage::DeviceStorage>(io.get_executor(), access, paths,
                                                                          audio_common::system_clock());
                        },
                    .player_factory = players,
                    .stop_program = [] {},
                    .database_path = folder / "db.json",
                    .report_folder = folder / ""}};
  Sessions sessions{store};
  const std::vector<http::Route> table = routes(store, sessions);
  http::Headers reply_headers;
};

TEST_F(Routes, UploadTakesEveryPartUnderTheNameThatItsClientGave) {
  const struct {
    const char* disposition;
    const char* file_name;
    const char* extension;
  } cases[] = {
      {"; filename=\"a.b.MP3\"", "a.b.MP3", ".MP3"},
      {"; filename=\"song\"", "song", ".noext"},
      {"; filename=\"song.\"", "song.", "."},
      {"; filename=\"a.flac-x\"", "a.flac-x", ".nonasciialphanum"},
      {"; filename=\"a.x/../../../y\"", "a.x/../../../y", ".nonasciialphanum"},
      {"; filename=\"a.12345678901234-67\"", "a.12345678901234-67", ".toolongext"},
      {"; filename=\"x\"; filename*=UTF-8''abc%20d.wav", "abc%20d.wav", ".wav"},
      {"; filename*=latin1''a.ogg", "latin1''a.ogg", ".ogg"},
  };
  std::string form;
  for (const auto& c : cases) form += part(c.disposition, c.file_name);
  SlowBody body(form + "--b b--\r\n", uploads);
  const std::string answer = upload(body);
  ASSERT_THAT(answer, HasSubstr("200 ["));
  const auto tracks = json::read<json::Value>(std::string_view(answer).substr(4));
  ASSERT_EQ(tracks->array()->size(), std::size(cases));
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    const json::Value& uploaded = (*tracks->array())[i];
    const std::string_view name = cases[i].file_name;
    EXPECT_EQ(*uploaded.find("track")->find("filename"), json::Value(name));
    EXPECT_EQ(*uploaded.find("track")->find("tags"),
              json::Value(json::Object{{"Specific", json::Array{"My%20Music"}}}));
    EXPECT_EQ(*uploaded.find("bytes"), json::Value(name.size()));
    EXPECT_TRUE(body.extensions.contains(cases[i].extension)) << cases[i].extension;

    // What came in goes out again.
    const std::string id = *uploaded.find("track_id")->string();
    EXPECT_EQ(ask("GET", "/db/tracks/" + id + "/data"), "200 ");
  }
  EXPECT_EQ(reply_headers.find("content-disposition"), "attachement;filename*=utf-8''latin1%27%27a%2Eogg");
  EXPECT_EQ(reply_headers.find("content-type"), "audio/ogg");
  expect_tidy();
}

TEST_F(Routes, UploadThatFailsLeavesNothing) {
  const std::string good = part("; filename=a.mp3", "sound");
  const struct {
    std::string body, answer;
  } cases[] = {
      {good + part("", "nameless") + "--b b--\r\n", "404"},
      {good + "--b b\r\nContent-Disposition: form-data; filename=\"\xFF\"\r\n\r\nx\r\n--b b--\r\n", "404"},
      {good + part("; filename=b.mp3", "breaks off"), "InvalidMultipartUpload"},
  };
  for (const auto& c : cases) {
    SlowBody body(c.body, uploads);
    EXPECT_THAT(upload(body), HasSubstr(c.answer));
    expect_tidy();
  }
  EXPECT_EQ(ask("GET", "/v1/db/tracks"), "200 {}");
}

TEST_F(Routes, UploadThatCannotFitIsRefusedBeforeItComes) {
  const std::string size = "9000000000000000000";
  for (const bool asks_first : {false, true}) {
    SlowBody body("the file", uploads);
    const http::Headers headers = asks_first ? http::Headers{{"expect", "100-continue"}} : http::Headers();
    EXPECT_THAT(upload(body, size, headers), HasSubstr("409 {\"code\":409,\"errors\":[{\"domain\":\"InvalidState\""));
    EXPECT_EQ(body.is_read, !asks_first);
  }
}

TEST_F(Routes, StreamsAreReplacedWhole) {
  const std::string id = "0a824094-9441-4406-9c50-f33e20df52ca", path = "/v1/db/streams/" + id;
  const std::string rich = R"({"auth":{"pass":"p","user":"u"},"clientData":{"a":{"b":1,"c":2}},"defaultSettings":null,)"
                           R"("niceName":"n","owner":null,"proxy":{"data":{"auth":null,"url":"http://p/"},)"
                           R"("kind":"OverrideSpecific"},"url":"http://a/"})";
  const std::string poor = R"({"auth":null,"clientData":{"a":{"c":3}},"defaultSettings":null,"niceName":null,)"
                           R"("owner":null,"proxy":{"kind":"UseDefault"},"url":"http://b/"})";
  EXPECT_EQ(ask("PUT", path, rich), "201 {\"id\":\"" + id + "\"}");
  EXPECT_EQ(ask("GET", path), "200 " + rich);
  EXPECT_EQ(ask("PUT", path + "/", poor), "200 {\"id\":\"" + id + "\"}");
  EXPECT_EQ(ask("GET", path), "200 " + poor);
  EXPECT_THAT(ask("PUT", "/v1/db/streams/radio1", poor), HasSubstr("MalformedUuid"));
  EXPECT_THAT(ask("POST", "/v1/db/streams", poor), HasSubstr("201 "));
  EXPECT_EQ(ask("DELETE", "/v1/db/streams/0A824094944144069C50F33E20DF52CA"), "200 ");
  EXPECT_THAT(ask("GET", path), HasSubstr("JsonPointerDoesNotExist"));
}

TEST_F(Routes, AnswerAsTheTableSays) {
  const struct {
    const char *method, *path, *body, *answer;
  } cases[] = {
      {"GET", "/v1/device", "", R"(200 {"storageLocation":"Undecided"})"},
      {"GET", "/v1/db/tracklists/music/rows/", "", "200 []"},
      {"GET", "/v1/db/tracklists/music/rows/0", "",
       "404 {\"code\":404,\"errors\":[{\"domain\":\"InvalidResourcePath\""},
      {"GET", "/v1", "", "UnknownResourceType"},
      {"GET", "/upload/x/y", "", "<title>Upload Test</title>"},
      {"POST", "/upload", "", "405 "},
      {"GET", "/db/tracks/0a824094-9441-4406-9c50-f33e20df52ca/data", "", "ExistingIdRequired"},
      {"GET", "/db/tracks/x/data", "", "UnknownResourceType"},
      {"POST", "/execute", R"({"jsonrpc":"2.0","id":1,"method":"merge","params":{"path":"db","body":{}}})",
       R"(200 {"ok":true})"},
      {"POST", "/execute", "{}", "400 Request body deserialize error: missing field `jsonrpc`"},
      {"POST", "/internal/center-content", R"({"tracks":{},"tracklists":{},"trigger_actions":{}})",
       "CenterContentDownloadError"},
  };
  for (const auto& c : cases) EXPECT_THAT(ask(c.method, c.path, c.body), HasSubstr(c.answer)) << c.path;
}

}  // namespace trackvault::tk_webserver
