#include "center_rpc/center_rpc_client.h"

#include <map>

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "audio_common/uuid.h"
#include "base/at_end.h"
#include "center_rpc/messages.h"

namespace center_rpc {

namespace {

namespace asio = audio_common::asio;
namespace log = audio_common::log;

constexpr std::string_view target = "center_rpc";
constexpr std::string_view request_topic = "center/command/content-urls/rpc";
constexpr std::chrono::seconds patience(10);

std::string compact(const json::Raw& data) { return json::compact(*json::read<json::Value>(data.text)); }

}  // namespace

struct CenterRpcClient::Pending {
  explicit Pending(const asio::any_io_executor& executor) : known(executor) {}
  std::optional<Reply> reply;
  audio_common::Wakeup known;
};

struct CenterRpcClient::Shared {
  postwire::PostWireClient publisher;
  std::string return_topic;
  audio_common::Clock& clock;
  std::map<std::string, std::shared_ptr<Pending>> pending;  // by context
};

CenterRpcClient::CenterRpcClient(postwire::PostWireClient publisher, std::string_view site_id,
                                 audio_common::Clock& clock)
    : shared_(new Shared{std::move(publisher), fmt::format("site/{}/command/rpc/trackvault", site_id), clock}) {}

const std::string& CenterRpcClient::return_topic() const { return shared_->return_topic; }

Task<CenterRpcClient::Reply> CenterRpcClient::request(std::shared_ptr<Shared> shared, std::string method) {
  const std::string context = audio_common::text(audio_common::random_uuid());
  const auto pending = std::make_shared<Pending>(co_await asio::this_coro::executor);
  shared->pending.emplace(context, pending);
  const base::AtEnd forget([&] { shared->pending.erase(context); });

  const RpcMessage message = Request{context, {std::move(method)}};
  const CenterMqttPayload payload{.timestamp = now_millis(shared->clock),
                                  .return_topic = shared->return_topic,
                                  .message = {json::compact(message)}};
  shared->publisher.publish(request_topic, json::compact(payload), postwire::Qos::at_most_once, false);

  const auto answered = [](std::shared_ptr<Pending> waiting) -> Task<> {
    while (!waiting->reply) co_await waiting->known.wait();
  };
  std::vector<Task<>> either;
  either.push_back(answered(pending));
  either.push_back(shared->clock.sleep(patience));
  co_await audio_common::race(std::move(either));
  if (!pending->reply) co_return std::unexpected("deadline has elapsed");
  co_return std::move(*pending->reply);
}

void CenterRpcClient::handle(std::string_view payload) {
  const auto envelope = json::read<CenterMqttPayload>(payload);
  if (!envelope) return log::error(target, "Failed to parse incoming message: {}", envelope.error().message());
  auto message = json::read<RpcMessage>(envelope->message.text);
  if (!message) return log::error(target, "Failed to parse incoming message: {}", message.error().message());

  if (auto* response = std::get_if<OkResponse>(&*message)) {
    return deliver(response->context, std::move(response->data.text));
  }
  const auto* const failure = std::get_if<ErrorResponse>(&*message);
  if (!failure) return log::error(target, "Only RpcMessage::OkResponse is expected.");
  const std::string data = compact(failure->data);
  if (!failure->context) {
    return log::error(target, "Received error response without context, we don't even know what failed. Ignoring: {}",
                      data);
  }
  log::error(target, "Received error response: {}", data);
  deliver(*failure->context, std::unexpected(data));
}

void CenterRpcClient::deliver(const std::string& context, Reply reply) {
  const auto pending = shared_->pending.extract(context);
  if (!pending) return log::warn(target, "Received response for non-existent request: {}", context);
  pending.mapped()->reply = std::move(reply);
  pending.mapped()->known.notify_all();
}

}  // namespace center_rpc
