// Hands the external broker's messages to those who subscribed their topics, while API calls over that broker are
// allowed. Owned by the service, which feeds it with the link's events; on the loop's thread.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "audio_common/task.h"
#include "postwire/postwire_client.h"

namespace zoa_edge_api {

using audio_common::Task;

// The payloads of one topic, for one reader. It holds 128; then the oldest go.
class Subscription {
 public:
  struct Lost {
    std::uint64_t count;
  };
  using Item = std::variant<std::string, Lost>;

  explicit Subscription(audio_common::asio::any_io_executor executor) : readable_(std::move(executor)) {}
  Task<std::optional<Item>> receive();  // empty when the router has closed it and nothing is left

 private:
  friend class MqttRouter;
  void push(std::string payload);

  std::deque<std::string> payloads_;
  std::uint64_t lost_ = 0;
  bool closed_ = false;
  audio_common::Wakeup readable_;
};

class MqttRouter {
 public:
  MqttRouter(audio_common::asio::any_io_executor executor, postwire::PostWireClient link)
      : executor_(std::move(executor)), link_(std::move(link)) {}

  // Never fails: what the broker can't be told now, it is told at the next connection.
  std::shared_ptr<Subscription> subscribe(const std::string& topic);

  void allow_api_calls(bool allowed) { api_calls_allowed_ = allowed; }
  void on_connected();  // a broker may have forgotten everything
  void on_message(const postwire::Message& message);
  void close();

 private:
  void subscribe_on_broker(const std::string& topic);

  audio_common::asio::any_io_executor executor_;
  postwire::PostWireClient link_;
  std::map<std::string, std::vector<std::shared_ptr<Subscription>>> topics_;
  bool api_calls_allowed_ = false;
};

}  // namespace zoa_edge_api
