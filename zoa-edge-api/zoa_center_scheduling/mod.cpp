#include "zoa-edge-api/zoa_center_scheduling/mod.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/zoa_center_scheduling/deletion.h"
#include "zoa-edge-api/zoa_center_scheduling/layer2_rpc.h"
#include "zoa-edge-api/zoa_center_scheduling/layer3_api_ads_announcements_scheduling.h"

namespace zoa_edge_api::zoa_center_scheduling {

namespace {

namespace asio = audio_common::asio;
namespace log = audio_common::log;

constexpr std::string_view log_target = "zoa_center_scheduling";
constexpr const char* database_path = "/etc/vereviz/zoa-edge-api/db.json";

Task<> process_incoming_messages(Subscription& incoming, Context& context, const ReplyContext& fresh,
                                 audio_common::Tasks& requests) {
  const auto executor = co_await asio::this_coro::executor;
  while (const auto item = co_await incoming.receive()) {
    if (const auto* lost = std::get_if<Subscription::Lost>(&*item)) {
      log::warn(log_target, "Lost {} incoming MQTT messages due to full queue.", lost->count);
      continue;
    }
    ReplyContext reply = fresh;
    auto method = handle_incoming(std::get<std::string>(*item), reply);
    if (!method) {
      log::warn(log_target, "Failed to process incoming MQTT message: {}", text(method.error()));
      send(reply, method.error());
    } else if (*method) {
      requests.spawn(handle_request(context, std::move(reply), std::move(**method)));
    }
    // The publisher's turn: the answers to a burst would fill its queue.
    co_await asio::post(executor, asio::use_awaitable);
  }
  log::info(log_target, "process_incoming_messages shutting down due to end of stream of incoming messages.");
}

Task<> publish_outgoing(postwire::PostWireClient link, OutgoingQueue& outgoing) {
  while (const auto message = co_await outgoing.receive()) {
    if (link.is_connected()) {
      link.publish(message->topic, message->payload, postwire::Qos::at_most_once, false);
    } else {
      log::info(log_target, "Failed to publish message. Connection is not active.");
    }
  }
}

}  // namespace

Task<> run(Uuid site_id, MqttRouter& router, postwire::PostWireClient link, OutgoingQueue& outgoing) {
  const auto executor = co_await asio::this_coro::executor;
  const auto open = [] { return Database::open(database_path); };
  auto db = co_await audio_common::blocking(open);
  if (!db) audio_common::fatal("Failed to open database: " + db.error());
  Context context{Database(executor, database_path, std::move(*db)),
                  CuecasterClient(executor),
                  TrackvaultClient(executor),
                  audio_common::system_clock(),
                  {executor, most_creations}};

  // Requests that come during the clean-up wait for its end.
  const std::string site = text(site_id);
  const auto incoming = router.subscribe(fmt::format("site/{}/command/rpc", site));
  co_await delete_incomplete_schedules(context);

  const ReplyContext fresh{outgoing, site, context.clock};
  audio_common::Tasks loops(executor), requests(executor);
  loops.spawn(publish_outgoing(std::move(link), outgoing));
  loops.spawn(process_incoming_messages(*incoming, context, fresh, requests));
  try {
    co_await loops.wait();
  } catch (const boost::system::system_error&) {
    // Cancelled: the service ends.
  }
  co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
  co_await loops.stop();
  co_await requests.stop();
}

}  // namespace zoa_edge_api::zoa_center_scheduling
