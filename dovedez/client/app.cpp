#include "dovedez/client/app.h"

#include <random>

#include "dovedez/client/attempts.h"
#include "dovedez/protocol/messages.h"
#include "dovedez/zeva/conf.h"

namespace dovedez::client {

namespace {

namespace client_proto = protocol::client_proto;
using client_proto::Request;
using client_proto::Response;

constexpr std::string_view log_target = "dovedez::client::app";
constexpr std::uint64_t bits_of_exchange = 4640;
constexpr std::size_t echo_size = 32;

Request request_of(client_proto::ClientCommand command) {
  Request request;
  request.set_cmd(command);
  return request;
}

Result<> outcome_of(const Result<Response>& answer) { return answer ? Result<>() : failure(answer.error()); }

class AppClient {
 public:
  AppClient(Runtime& runtime, const AppClientConfig& config, zeva::DeviceLock lock,
            Channel<zeva::DeviceLock>& lock_changes)
      : clock_(runtime.clock()),
        link_(config.link),
        poll_period_(config.poll_period.value_or(30s)),
        attempts_{.log_target = log_target,
                  .timeout = response_timeout(bits_of_exchange, config.baud_rate, log_target),
                  .clear_arrived = [this] { take_late_answers(); },
                  .note = [this](Attempt attempt) { count(attempt); },
                  .remembers_send_error = true},
        filter_(lock),
        lock_changes_(lock_changes),
        commands_(runtime.executor(), 8),
        poll_wishes_(runtime.executor(), 1),
        events_(runtime.executor(), 8),
        errors_(runtime.executor(), 8) {
    lock_changes_.wakes(link_.wakeup());
    commands_.wakes(link_.wakeup());
    poll_wishes_.wakes(link_.wakeup());
  }

  ClientHandle handle() { return {commands_, poll_wishes_}; }
  Task<> app_client_task();

 private:
  void count(Attempt attempt);
  void take_late_answers();
  void dispatch_event(Response& response);
  Task<Result<Response>> exchange(std::string payload);
  Task<Result<Response>> poll_full();

  Task<> run(command::GetEventStream& command);
  Task<> run(command::GetErrorStream& command);
  Task<> run(command::SetLeds& command);
  Task<> run(command::GetStatistics& command);
  Task<> run(command::EchoRandomData& command);
  Task<> run(command::DeviceInfo& command);
  Task<> run(command::SetPwmPulse& command);
  Task<> run(command::PollNow& command);
  Task<> run(command::ResetDevice& command);

  Clock& clock_;
  protocol::Link& link_;
  std::chrono::milliseconds poll_period_;
  Attempts<Response> attempts_;
  CommunicationStatistics statistics_;
  std::optional<std::minstd_rand> echo_;
  std::uint32_t pwm_pulse_ = 0;  // still to be sent
  ClickFilter filter_;
  Channel<zeva::DeviceLock>& lock_changes_;
  Channel<ClientTaskCommand> commands_;
  Channel<std::monostate> poll_wishes_;
  Broadcast<AccessoryEvent> events_;
  Broadcast<ClientError> errors_;
};

Task<> AppClient::app_client_task() {
  log::info(log_target, "Client has started");
  std::string first = protocol::payload_of(request_of(client_proto::ReadDeviceInfo));
  co_await exchange(std::move(first));

  for (Clock::Steady poll_due = clock_.steady() + poll_period_;;) {
    bool worked = false;
    if (const auto lock = lock_changes_.try_receive()) {
      filter_.configure(*lock);
      worked = true;
    }
    take_late_answers();
    if (auto command = commands_.try_receive()) {
      Task<> running = std::visit([this](auto& alternative) { return run(alternative); }, *command);
      co_await std::move(running);
      worked = true;
    }
    if (poll_wishes_.try_receive() || clock_.steady() >= poll_due) {
      const Result<Response> answer = co_await poll_full();
      if (!answer && !errors_.send(answer.error()))
        stop("An unexpected error encountered during communication but no one is there to handle it",
             answer.error().text());
      worked = true;
    }
    if (worked)
      poll_due = clock_.steady() + poll_period_;
    else
      co_await clock_.wait_until(poll_due, link_.wakeup());
  }
}

void AppClient::count(Attempt attempt) {
  if (attempt == Attempt::sent) {
    ++statistics_.messages_sent;
    return;
  }
  ++(attempt == Attempt::unanswered ? statistics_.no_responses : statistics_.errors);
  if (attempt == Attempt::failed || statistics_.messages_sent % 20 != 0) return;
  if (float(statistics_.no_responses + statistics_.errors) / float(statistics_.messages_sent) > 0.05f)
    log::info(log_target,
              "Many messages sent to the volume controller are lost or are broken on arrival. Perhaps something is "
              "with the cable?");
}

// No request waits for them any more, but their clicks are told nowhere else.
void AppClient::take_late_answers() {
  while (auto arrived = protocol::next_message<Response>(link_.received()))
    if (*arrived) dispatch_event(**arrived);
}

void AppClient::dispatch_event(Response& response) {
  std::vector<Click> clicks;
  for (const ButtonRow& row : buttons)
    for (const std::uint32_t time : protocol::clicks_of(response, row.button)) clicks.push_back({row.button, time});
  for (const AccessoryEvent& event : filter_.events_of(std::move(clicks), clock_.steady())) {
    if (events_.send(event)) continue;
    log::warn(log_target, "Wanted to send event: {}, but no one would listen.", event.debug_text());
    break;
  }
}

Task<Result<Response>> AppClient::exchange(std::string payload) {
  Result<Response> answer = co_await send_with_retries(link_, clock_, std::move(payload), attempts_);
  if (answer) dispatch_event(*answer);
  co_return answer;
}

Task<Result<Response>> AppClient::poll_full() {
  if (!echo_) return exchange(std::string(protocol::plain_poll));
  Request request = request_of(client_proto::Poll);
  std::generate_n(std::back_inserter(*request.mutable_echo_payload()), echo_size,
                  [&] { return char((*echo_)() >> 8); });
  return exchange(protocol::payload_of(std::move(request)));
}

Task<> AppClient::run(command::GetEventStream& command) {
  co_return respond(command, events_.subscribe(), log_target, "GetEventStream");
}

Task<> AppClient::run(command::GetErrorStream& command) {
  co_return respond(command, errors_.subscribe(), log_target, "GetErrorStream");
}

Task<> AppClient::run(command::SetLeds& command) {
  Request request = request_of(client_proto::SetLeds);
  request.set_led_field(command.leds.led_field());
  request.set_pwm_pulse(std::exchange(pwm_pulse_, 0));
  std::string payload = protocol::payload_of(std::move(request));
  const Result<Response> answer = co_await exchange(std::move(payload));
  if (!command.reply.send(outcome_of(answer)))
    log::error(log_target, "Could not notify caller of SetLeds command. Receiver has hung up.");
}

Task<> AppClient::run(command::GetStatistics& command) {
  co_return respond(command, statistics_, log_target, "GetStatistics");
}

Task<> AppClient::run(command::EchoRandomData&) {
  echo_.emplace(std::random_device()());
  co_return;
}

Task<> AppClient::run(command::DeviceInfo& command) {
  std::string payload = protocol::payload_of(request_of(client_proto::ReadDeviceInfo));
  const Result<Response> answer = co_await exchange(std::move(payload));
  Result<protocol::DeviceInfo> info = failure(Other{"no DeviceInfo field in poll_full response"});
  if (!answer)
    info = failure(answer.error());
  else if (answer->has_device_info())
    info = protocol::plain(answer->device_info());
  respond(command, std::move(info), log_target, "DeviceInfo");
}

Task<> AppClient::run(command::SetPwmPulse& command) {
  pwm_pulse_ = command.pulse;
  co_return;
}

Task<> AppClient::run(command::PollNow& command) {
  const Result<Response> answer = co_await poll_full();
  respond(command, outcome_of(answer), log_target, "PollNow");
}

Task<> AppClient::run(command::ResetDevice& command) {
  std::string payload = protocol::payload_of(request_of(client_proto::Reset));
  const Result<Response> answer = co_await send_with_retries(link_, clock_, std::move(payload), attempts_);
  respond(command, outcome_of(answer), log_target, "ResetDevice");
}

}  // namespace

ClientHandle start_app_client(Runtime& runtime, const AppClientConfig& config) {
  auto& changes = zeva::watch_user_conf(runtime);
  return start_app_client(runtime, config, zeva::ZevaUserConf::load().value_or(zeva::DeviceLock{}), changes);
}

ClientHandle start_app_client(Runtime& runtime, const AppClientConfig& config, zeva::DeviceLock lock,
                              Channel<zeva::DeviceLock>& lock_changes) {
  AppClient& client = runtime.make<AppClient>(runtime, config, lock, lock_changes);
  runtime.spawn(client.app_client_task());
  return client.handle();
}

}  // namespace dovedez::client
