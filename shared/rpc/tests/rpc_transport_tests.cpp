#include <boost/asio/as_tuple.hpp>
#include <boost/asio/local/connect_pair.hpp>
#include <boost/asio/local/stream_protocol.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "audio_common/tests/support.h"
#include "rpc/rpc_transport.h"

namespace rpc {
namespace {

struct Track {
  std::string url;
};
constexpr auto describe(json::As<Track>) { return json::record("Track", json::open, json::member("url", &Track::url)); }

class PlayerLink : public testing::Test {
 protected:
  PlayerLink() { asio::local::connect_pair(near_, far_); }
  void TearDown() override { audio_common::run(io_, tasks_.stop()); }
  void play(const std::function<Task<>()>& script) { audio_common::run(io_, script()); }

  std::shared_ptr<RpcTransport> start(asio::local::stream_protocol::socket& socket) {
    auto link = std::make_shared<RpcTransport>(io_.get_executor(), std::move(socket));
    tasks_.spawn(link->run());
    return link;
  }
  // The far side by hand.
  Task<std::string> frame() {
    std::string text(4, 0);
    co_await asio::async_read(far_, asio::buffer(text), asio::use_awaitable);
    text.resize(static_cast<unsigned char>(text[2]) * 256u + static_cast<unsigned char>(text[3]));
    co_await asio::async_read(far_, asio::buffer(text), asio::use_awaitable);
    co_return text;
  }
  Task<> send(std::string text) {
    text.insert(0, {0, 0, static_cast<char>(text.size() >> 8), static_cast<char>(text.size())});
    co_await asio::async_write(far_, asio::buffer(text), asio::use_awaitable);
  }

  asio::io_context io_{1};
  audio_common::Tasks tasks_{io_.get_executor()};
  asio::local::stream_protocol::socket near_{io_}, far_{io_};
};

TEST_F(PlayerLink, CarriesRequestsAndRepliesBothWays) {
  const auto store = start(near_), player = start(far_);
  tasks_.spawn([](auto store) -> Task<> {
    while (const auto request = co_await store->next_request()) {
      const auto track = request->template as<Track>();
      if (!track) {
        store->respond_with_error(*request, track.error().text);
      } else if (track->url == "acknowledge") {
        store->acknowledge(*request);
      } else {
        store->respond(*request, Track{track->url + "!"});
      }
    }
  }(store));
  play([&]() -> Task<> {
    EXPECT_TRUE(player->notify(Track{"no reply"}));
    const Track question{"next"}, odd{"acknowledge"};
    const auto next = co_await player->request<Track>(question);
    EXPECT_EQ(next->url, "next!");
    const auto wrong_reply = co_await player->request<Track>(odd);
    EXPECT_EQ(debug_text(wrong_reply.error()),
              R"(FailedToParseReturnValue("invalid type: null, expected struct Track"))");
    const json::Value text = "next";
    const auto wrong_request = co_await player->request<Track>(text);
    EXPECT_EQ(debug_text(wrong_request.error()),
              R"(FailedToParseRequest("invalid type: string \"next\", expected struct Track"))");
    EXPECT_TRUE(store->notify(Track{"play"}));
    const auto command = co_await player->next_request();
    EXPECT_EQ(command->as<Track>()->url, "play");
  });
}

TEST_F(PlayerLink, WritesWhatTheOtherSideExpects) {
  const auto link = start(near_);
  audio_common::Tasks impatient(io_.get_executor());
  play([&]() -> Task<> {
    link->notify(Track{"a"});
    EXPECT_EQ(co_await frame(), R"({"Request":{"id":null,"data":{"url":"a"}}})");
    impatient.spawn([](auto link) -> Task<> {
      const Track question{"b"};
      co_await link->template request<Track>(question);
    }(link));
    EXPECT_EQ(co_await frame(), R"({"Request":{"id":0,"data":{"url":"b"}}})");
    // Who stops waiting loses the reply, not the link.
    co_await impatient.stop();
    co_await send(R"({"Response":{"id":0,"data":null}})");
    co_await send(R"({"Request":{"data":"x","more":1}})");
    co_await send(R"({"Request":{"id":4294967295,"data":"y"}})");
    const auto silent = co_await link->next_request(), asking = co_await link->next_request();
    link->acknowledge(*silent);
    link->respond_with_error(*asking, "no");
    EXPECT_EQ(co_await frame(), R"({"ErrorResponse":{"id":4294967295,"data":"no"}})");
  });
}

TEST_F(PlayerLink, EndsWithWhatItCantUnderstandAndLetsNobodyWait) {
  const std::map<std::string, std::string> ends = {
      {{"\0\0\0\0", 4}, R"(Other("EOF while parsing a value at line 1 column 0"))"},
      {"\x01\x01\x01\x01", R"(Other("a message of 16843009 bytes is too long"))"},
      {{"\0\0\0", 3}, R"(Other("End of file"))"},
      {{"\0\0\0\x21{\"Response\":{\"id\":7,\"data\":null}}", 37}, "ReceivedResponseForUnknownRequest(7)"},
  };
  for (const auto& [bytes, end] : ends) {
    asio::local::connect_pair(near_ = asio::local::stream_protocol::socket(io_),
                              far_ = asio::local::stream_protocol::socket(io_));
    const auto link = start(near_);
    play([&]() -> Task<> {
      tasks_.spawn([](auto& far, const auto& bytes) -> Task<> {
        co_await asio::async_write(far, asio::buffer(bytes), asio::use_awaitable);
        far.shutdown(asio::socket_base::shutdown_send);
      }(far_, bytes));
      const Track question;
      const auto reply = co_await link->request<Track>(question);
      EXPECT_EQ(debug_text(reply.error()), "RecvNone");
      EXPECT_FALSE(co_await link->next_request());
      EXPECT_EQ(debug_text(*link->end()), end);
      EXPECT_EQ(debug_text(link->notify(Track{}).error()), R"(Other("send failed because receiver is gone"))");
    });
  }
}

}  // namespace
}  // namespace rpc
