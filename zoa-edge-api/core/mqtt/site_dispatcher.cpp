#include "zoa-edge-api/core/mqtt/site_dispatcher.h"

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "base/text.h"
#include "http/headers.h"
#include "json/utf8.h"

namespace zoa_edge_api {

namespace {

namespace asio = audio_common::asio;
namespace log = audio_common::log;

constexpr std::string_view log_target = "zoa_dezu_api::mqtt";
constexpr std::size_t most_waiting = 10'000;

// "zuzov-idiz/<site>/<collection>/<id>[/<member>]"
std::string_view collection_of(std::string_view topic) {
  base::take_until('/', topic);
  base::take_until('/', topic);
  return base::take_until('/', topic);
}

// Handling a change often never waits; a burst of them must not keep the loop to itself.
Task<> let_others_run() { co_await asio::post(co_await asio::this_coro::executor, asio::use_awaitable); }

}  // namespace

SiteDispatcher::SiteDispatcher(asio::any_io_executor executor, ApiRouter& router,
                               async_mqtt_client::Connector connector, Hooks hooks)
    : router_(router),
      hooks_(std::move(hooks)),
      client_(executor, {.client_id = "zoa-edge-api",
                         .connector =
                             [this, connect = std::move(connector)] {
                               ++attempts_;
                               return connect();
                             },
                         .clean_session = true,
                         .on_reconnected =
                             [this] {
                               ++reconnects_;
                               reconnected_.notify_one();
                             }}),
      reconnected_(executor),
      work_(executor) {}

Task<> SiteDispatcher::run() {
  std::vector<Task<>> tasks;
  tasks.push_back(client_.run());
  tasks.push_back(keep_subscribed());
  tasks.push_back(receive());
  tasks.push_back(take_turns());
  co_await audio_common::race(std::move(tasks));
}

// The client renews the subscription by itself, but only its acknowledgement says from when on nothing is lost.
Task<> SiteDispatcher::keep_subscribed() {
  for (;;) {
    const std::uint64_t reconnects = reconnects_;
    const auto request = client_.subscribe({{"zuzov-idiz/+/#", async_mqtt_client::Qos::at_least_once}});
    const auto granted = co_await request.done();
    if (!granted) log::error(log_target, "Failed to subscribe to the audio site: {}", granted.error());
    log::debug(log_target, "Subscribed to the audio site.");
    ask_to_catch_up(attempts_ > 1);
    if (attempts_ > 1) hooks_.reconnected();
    while (reconnects_ == reconnects) co_await reconnected_.wait();
  }
}

void SiteDispatcher::ask_to_catch_up(bool missed) {
  has_missed_ |= missed;
  catch_up_is_due_ = true;
  work_.notify_one();
}

Task<> SiteDispatcher::receive() {
  while (auto message = co_await client_.messages().receive()) co_await handle_audio_site_message(std::move(*message));
}

Task<> SiteDispatcher::handle_audio_site_message(async_mqtt_client::Message message) {
  if (!json::is_utf8(message.payload))
    co_return log::error(log_target, "Got invalid UTF-8 from audio site: {}", message.topic);
  auto envelope = json::read<AudioSiteNotificationEnvelope>(message.payload);
  if (!envelope) co_return log::error(log_target, "Could not parse audio site message: {}", envelope.error().message());

  const std::string_view collection = collection_of(message.topic);
  hooks_.changed(collection);
  ApiResource* const resource = router_.follower_of(collection);
  if (!resource) co_return;
  Notification notification{resource, std::move(message.topic), std::move(envelope->params.body)};
  if (!resource->traits.takes_turns) {
    co_await hand_over(notification);
    co_return;
  }

  if (waiting_.size() == most_waiting) {
    log::warn(log_target, "Too many site notifications are waiting. Dropping one on {}.", waiting_.front().topic);
    waiting_.pop_front();
    ask_to_catch_up(true);
  }
  waiting_.push_back(std::move(notification));
  work_.notify_one();
}

Task<> SiteDispatcher::take_turns() {
  for (;;) {
    if (!waiting_.empty()) {
      const Notification notification = std::move(waiting_.front());
      waiting_.pop_front();
      const bool followed = co_await hand_over(notification);
      has_missed_ |= !followed;
      catch_up_is_due_ |= has_missed_;  // also where one has failed before: the site could not be read
    } else if (std::exchange(catch_up_is_due_, false)) {
      const bool missed = std::exchange(has_missed_, false);
      const bool caught_up = co_await router_.catch_up();
      has_missed_ |= !caught_up;
      if (caught_up && missed) hooks_.caught_up();
    } else {
      co_await work_.wait();
    }
  }
}

Task<bool> SiteDispatcher::hand_over(const Notification& notification) {
  bool all_followed = true;
  for (const AudioSiteNotificationBody& change : notification.changes) {
    all_followed &= co_await router_.handle_event(*notification.resource, change, notification.topic);
    co_await let_others_run();
  }
  co_return all_followed;
}

}  // namespace zoa_edge_api
