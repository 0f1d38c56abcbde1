// Asks the center, over the site's external broker, and matches its replies to the questions.
//
// Belongs to the content store, which makes it once the site id is known and hands it every message
// that arrives on its return topic. Loop thread only. Its requests hold what they need: the client
// may be replaced while they wait.
//
//   const CenterMethod method = GetTrackUrls{ids};
//   const auto urls = co_await client.call<GetTrackUrlsReturn>(method);
#pragma once

#include <expected>
#include <memory>
#include <string>
#include <string_view>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "json/json.h"
#include "postwire/postwire_client.h"

namespace center_rpc {

using audio_common::Task;

class CenterRpcClient {
 public:
  CenterRpcClient(postwire::PostWireClient publisher, std::string_view site_id,
                  audio_common::Clock& clock = audio_common::system_clock());

  // "site/<siteId>/command/rpc/trackvault"
  const std::string& return_topic() const;

  // Publishes the method and waits at most 10 seconds for the reply, which is read as Return.
  // Fails with the reader's text, the center's error as compact JSON, or "deadline has elapsed".
  template <class Return, class Method>
  Task<std::expected<Return, std::string>> call(const Method& method) {
    return read_reply<Return>(request(shared_, json::compact(method)));
  }

  // A payload that arrived on the return topic. What fits no waiting request is logged and dropped.
  void handle(std::string_view payload);

 private:
  struct Pending;
  struct Shared;
  using Reply = std::expected<std::string, std::string>;  // JSON text, or an error text

  static Task<Reply> request(std::shared_ptr<Shared> shared, std::string method);
  void deliver(const std::string& context, Reply reply);

  template <class Return>
  static Task<std::expected<Return, std::string>> read_reply(Task<Reply> waiting) {
    const Reply reply = co_await std::move(waiting);
    if (!reply) co_return std::unexpected(reply.error());
    auto record = json::read<Return>(*reply);
    if (!record) co_return std::unexpected(record.error().message());
    co_return std::move(*record);
  }

  std::shared_ptr<Shared> shared_;
};

}  // namespace center_rpc
