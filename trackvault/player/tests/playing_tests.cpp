// A whole player at the end of its link: a small store gives it items, a station sends it streams, and the
// sound card for machines without one, which is linked in, keeps what it played.
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/local/connect_pair.hpp>
#include <boost/asio/local/stream_protocol.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/write.hpp>
#include <cstring>

#include "audio_common/tests/support.h"
#include "trackvault/player/icy_metadata_parser.h"
#include "trackvault/player/m3upls.h"
#include "trackvault/player/store_connection.h"

namespace trackvault::player {
namespace {

using namespace tk_shared;
using audio_common::Task;
namespace asio = audio_common::asio;
using asio::ip::tcp;

std::string item(const std::string& path, int number) {
  return fmt::format(R"({{"File":{{"path":"{}","track_id":"00000000-0000-0000-0000-{:012}"}}}})", path, number);
}
std::string stream(const std::string& url) {
  return fmt::format(R"({{"Stream":{{"url":"{}","auth":null,"proxy":null}}}})", url);
}
const std::string nothing_to_play = R"({"ReportError":{"reason":"UnableToPlayEmptyTracklists"}})";

// One for all tests: the blocking pool's threads may touch it after a test's end.
asio::io_context& loop() {
  static asio::io_context loop(1);
  return loop;
}

// Answers every path with its texts, the last of them again and again, and closes the connection.
class Station {
 public:
  explicit Station(asio::io_context& loop) : acceptor_(loop, {asio::ip::address_v4::loopback(), 0}) {}
  std::string url(const std::string& path) const {
    return fmt::format("http://127.0.0.1:{}{}", acceptor_.local_endpoint().port(), path);
  }
  void answer(const std::string& path, const std::string& headers, const std::string& body,
              const std::string& status = "200 OK") {
    answers_[path].push_back("HTTP/1.0 " + status + "\r\n" + headers + "\r\n" + body);
  }
  Task<> run() {
    for (;;) {
      tcp::socket socket = co_await acceptor_.async_accept(asio::use_awaitable);
      std::string request;
      co_await asio::async_read_until(socket, asio::dynamic_buffer(request), "\r\n\r\n", asio::use_awaitable);
      const std::size_t begin = request.find(' ') + 1;
      auto& answers = answers_.at(request.substr(begin, request.find(' ', begin) - begin));
      const std::string text = answers.front();
      if (answers.size() > 1) answers.pop_front();
      boost::system::error_code left;
      co_await asio::async_write(socket, asio::buffer(text), asio::redirect_error(asio::use_awaitable, left));
    }
  }

 private:
  tcp::acceptor acceptor_;
  std::map<std::string, std::deque<std::string>> answers_;
};

std::string on_air() {
  const std::string tone = audio_common::read_text(TEST_DATA "tone.mp3");
  std::string sound;
  while (sound.size() < 40'000) sound += tone;
  return sound;
}

class Player : public testing::Test {
 protected:
  Player() {
    ::setenv("SOUND_CARD_DIR", folder_.path().c_str(), 1);
    ::setenv("SOUND_CARD_SPEED", "0", 1);  // as fast as it is written
    asio::local::stream_protocol::socket near(loop_), far(loop_);
    asio::local::connect_pair(near, far);
    store_ = std::make_shared<rpc::RpcTransport>(loop_.get_executor(), std::move(far));
    tasks_.spawn(store_->run());
    tasks_.spawn(serve());
    tasks_.spawn(station_.run());
    alsa_direct_syscalls::PcmConfig pcm_config;
    pcm_config.subdevice = 0;
    player_ = std::make_unique<StoreConnection>(loop_.get_executor(), audio_common::system_clock(), client_, pcm_config,
                                                std::move(near));
    tasks_.spawn(player_->serve("bar"));
  }
  ~Player() override {
    audio_common::run(loop_, player_->stop());
    audio_common::run(loop_, tasks_.stop());
  }

  // Answers what comes next and notes everything else.
  Task<> serve() {
    while (const auto request = co_await store_->next_request()) {
      if (!request->data.find("GetNextParams")) {
        const json::Value* event = request->data.find("TKPlayerEvent");
        events_.push_back(json::compact(event ? *event : request->data));
        changed_.notify_all();
        continue;
      }
      json::Value next;
      if (!items_.empty()) {
        next = json::read<json::Value>(std::string_view(items_.front())).value();
        items_.pop_front();
      }
      if (skips_late_) command(SkipRestOfCurrentParams{});
      store_->respond(*request, next);
      changed_.notify_all();
    }
  }

  template <class Command>
  void command(Command command) {
    ASSERT_TRUE(store_->notify(ManagerToPlayerRequest(command)));
  }

  void run_until(const std::function<bool()>& condition) {
    audio_common::run(loop_, [](auto& condition, auto& changed) -> Task<> {
      while (!condition()) co_await changed.wait();
    }(condition, changed_));
  }
  // Runs until the event comes, and takes the events up to it.
  std::vector<std::string> events_until(const std::string& last) {
    const auto position = [&] { return std::ranges::find(events_, last); };
    run_until([&] { return position() != events_.end(); });
    const auto end = position() == events_.end() ? events_.end() : position() + 1;
    std::vector<std::string> taken(events_.begin(), end);
    events_.erase(events_.begin(), end);
    return taken;
  }

  std::string noise_file() {
    audio_common::write_text(folder_ / "noise.mp3", "no sound");
    return folder_ / "noise.mp3";
  }

  // A file of 16-bit stereo that counts its frames.
  std::string counting_file(const std::string& name, int first, std::uint32_t frames) {
    std::string wav("RIFF\0\0\0\0WAVEfmt \x10\0\0\0\1\0\2\0\x80\xBB\0\0\0\xEE\2\0\4\0\x10\0data", 40);
    const std::uint32_t length = 4 * frames;
    wav.append(reinterpret_cast<const char*>(&length), 4);
    for (std::uint32_t i = 0; i < frames; ++i) {
      const std::int16_t frame[] = {static_cast<std::int16_t>(first + i), static_cast<std::int16_t>(-i)};
      wav.append(reinterpret_cast<const char*>(frame), sizeof frame);
    }
    audio_common::write_text(folder_ / name, wav);
    return folder_ / name;
  }

  const audio_common::TemporaryDirectory folder_;
  asio::io_context& loop_ = loop();
  Station station_{loop_};
  audio_common::Tasks tasks_{loop_.get_executor()};
  http::Client client_{loop_.get_executor()};
  std::shared_ptr<rpc::RpcTransport> store_;
  std::unique_ptr<StoreConnection> player_;
  std::deque<std::string> items_;
  bool skips_late_ = false;  // the store skips what has just ended
  std::deque<std::string> events_;
  audio_common::Wakeup changed_{loop_.get_executor()};
};

const std::string pending = R"({"Status":{"status":"Pending"}})", playing = R"({"Status":{"status":"Playing"}})",
                  stopped = R"({"Status":{"status":"Stopped"}})";

TEST_F(Player, PlaysItemsWithoutAGapAndReportsABrokenOne) {
  items_ = {item(counting_file("a.wav", 0, 7001), 1), item(noise_file(), 2),
            item(counting_file("b.wav", 7001, 12000), 3)};
  command(PlayParams{});
  const std::string broken = R"({"Broken":"00000000-0000-0000-0000-000000000002"})";
  EXPECT_EQ(events_until(stopped),
            (std::vector<std::string>{R"({"DizoSourceName":"bar"})", pending, playing, broken, stopped}));

  const std::string wav = audio_common::read_text(folder_ / "subdevice-0.wav").substr(44);
  ASSERT_EQ(wav.size(), 4u * 19001);
  for (int i = 0; i < 19001; ++i) {
    std::int16_t left = 0;
    std::memcpy(&left, wav.data() + 4 * i, 2);
    ASSERT_EQ(left, i);
  }
}

TEST_F(Player, PlaysAllOfAnItemWhosePredecessorIsSkippedAsItEnds) {
  items_ = {item(counting_file("a.wav", 0, 7000), 1), item(counting_file("b.wav", 0, 12000), 2)};
  skips_late_ = true;
  command(PlayParams{});
  events_until(stopped);
  EXPECT_EQ(audio_common::read_text(folder_ / "subdevice-0.wav").size(), 44 + 4u * 19000);
}

TEST_F(Player, PlaysAgainAfterItHadNothingToPlay) {
  items_ = {nothing_to_play, item(counting_file("a.wav", 0, 100), 1)};
  command(PlayParams{});
  events_until(R"({"Status":{"reason":"UnableToPlayEmptyTracklists","status":"Error"}})");
  command(SkipRestOfCurrentParams{});
  EXPECT_EQ(events_until(stopped), (std::vector<std::string>{pending, playing, stopped}));
}

TEST_F(Player, TakesItsTimeOverFilesWithoutASound) {
  items_ = {item(counting_file("empty.wav", 0, 0), 1)};
  const auto begin = std::chrono::steady_clock::now();
  command(PlayParams{});
  EXPECT_EQ(events_until(stopped), (std::vector<std::string>{R"({"DizoSourceName":"bar"})", pending, stopped}));
  EXPECT_GT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(500));
}

TEST_F(Player, CallsNoFileBrokenThatItCannotOpen) {
  items_ = {item(folder_ / "missing.mp3", 1)};
  command(PlayParams{});
  EXPECT_EQ(events_until(stopped), (std::vector<std::string>{R"({"DizoSourceName":"bar"})", pending, stopped}));
}

TEST_F(Player, SkipsAndStopsAtOnce) {
  // Hours of silence that take no room on the disk.
  const std::string endless = counting_file("endless.wav", 0, 0);
  std::filesystem::resize_file(endless, std::uintmax_t{1} << 31);
  ::setenv("SOUND_CARD_SPEED", "1", 1);
  items_ = {item(endless, 1), item(endless, 2), item(noise_file(), 3), item(endless, 4)};
  command(PlayParams{});
  events_until(playing);
  for (const std::size_t left : {2, 0}) {
    command(SkipRestOfCurrentParams{});
    run_until([&] { return items_.size() <= left; });
  }
  events_until(R"({"Broken":"00000000-0000-0000-0000-000000000003"})");
  command(StopParams{});
  EXPECT_EQ(events_until(stopped).back(), stopped);
  command(StopParams{});
  EXPECT_EQ(events_until(stopped), std::vector<std::string>{stopped});
}

TEST_F(Player, FindsAStationBehindItsPlaylistAndPlaysWhatItSends) {
  const std::string sound = on_air();
  std::string title = "\2StreamTitle='Band - Song';";
  title.resize(1 + 2 * 16);
  station_.answer("/radio.pls", "Content-Type: audio/x-scpls\r\n", "[playlist]\nFile1=" + station_.url("/live") + "\n");
  station_.answer("/live", "Content-Type: audio/mpeg\r\nicy-metaint: 30000\r\n",
                  sound.substr(0, 30000) + title + sound.substr(30000));
  items_ = {item(counting_file("a.wav", 0, 100), 1), stream(station_.url("/radio.pls"))};
  command(PlayParams{});

  const std::string lost = R"({"Status":{"reason":"WebRadioStreamConnectivityTemporaryIssue","status":"Error"}})";
  std::vector<std::string> events = events_until(lost);
  const std::string metadata = R"({"Metadata":{"album":null,"artist":"Band","title":"Song"}})";
  EXPECT_EQ(std::ranges::count(events, metadata), 1);
  std::erase_if(events, [](const std::string& event) { return event.starts_with(R"({"Metadata")"); });
  const auto streaming = [](const std::string& kind) { return R"({"StreamingStatus":{"kind":")" + kind + "\"}}"; };
  const std::string reason =
      R"x({"StreamingStatus":{"data":"FetchEncodedAudio(\"stream ended\", false)","kind":"Error"}})x";
  EXPECT_EQ(events,
            (std::vector<std::string>{R"({"DizoSourceName":"bar"})", pending, playing, pending,
                                      streaming("ParsingPlaylist"), streaming("Connecting"), streaming("Buffering"),
                                      playing, streaming("Playing"), streaming("BadQuality"), reason, lost}));
}

TEST_F(Player, IsPatientWithAServerWhereItMayListenOnce) {
  station_.answer("/live", "Content-Type: audio/mpeg\r\n", on_air());
  station_.answer("/live", "", "", "401 Unauthorized");  // it still counts who only looked
  station_.answer("/live", "Content-Type: audio/mpeg\r\n", on_air());
  items_ = {stream(station_.url("/live"))};
  command(PlayParams{});
  const auto events = events_until(playing);
  EXPECT_EQ(std::ranges::count_if(events, [](const auto& event) { return event.find("Error") != event.npos; }), 0);
}

TEST(StationRetry, DependsOnWhatFailedAndOnHowLongItWasHeard) {
  using enum audio_source_decoder::DecoderError::Kind;
  const struct {
    audio_source_decoder::DecoderError::Kind failure;
    int heard;
    bool was_ever_heard;
    Retry expected;
  } cases[] = {
      {FetchEncodedAudio, 0, true, Retry::on_the_ladder},
      {FetchEncodedAudio, 10, true, Retry::at_once},
      {DecodeUnderrun, 59, true, Retry::after_speed_test},
      {DecodeUnderrun, 60, true, Retry::at_once},
      {Unsupported, 0, false, Retry::in_a_minute},
      {Unsupported, 0, true, Retry::on_the_ladder},
      {Unsupported, 8, true, Retry::at_once},
  };
  for (const auto& [failure, heard, was_ever_heard, expected] : cases) {
    EXPECT_EQ(retry_after(failure, std::chrono::seconds(heard), was_ever_heard), expected)
        << int(failure) << " after " << heard << " s";
  }
}

TEST(Playlist, GivesItsAbsoluteHttpAddresses) {
  EXPECT_EQ(m3upls::playlist_entries("\xEF\xBB\xBFhttp://a/b\r\n"), std::vector<std::string>{"http://a/b"});
  const std::string playlist =
      "#EXTM3U\r\n#EXTINF:-1,Radio\r\nftp://x/y\r\nsong.mp3\r\n  https://a/b  \r\nFile1= "
      "http://c/d\nFile2\nTitle1=http";
  EXPECT_EQ(m3upls::playlist_entries(playlist), (std::vector<std::string>{"https://a/b", "http://c/d"}));
}

TEST(StreamTitle, EndsWithItsQuote) {
  using icy_metadata_parser::stream_title;
  EXPECT_EQ(stream_title("StreamTitle='It's';StreamUrl='';"), "It's");
  EXPECT_EQ(stream_title("StreamTitle='';"), "");
  EXPECT_EQ(stream_title("StreamTitle='Song'"), "Song");
  EXPECT_EQ(stream_title("StreamTitle='Song"), std::nullopt);
  EXPECT_EQ(stream_title("StreamUrl='x';"), std::nullopt);
}

}  // namespace
}  // namespace trackvault::player
