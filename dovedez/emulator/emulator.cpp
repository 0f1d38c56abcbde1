#include "dovedez/emulator/emulator.h"

#include <random>

#include "dovedez/protocol/link.h"
#include "dovedez/protocol/messages.h"

namespace dovedez::emulator {

namespace {

namespace client_proto = protocol::client_proto;
using client_proto::Request;
using client_proto::Response;

constexpr std::string_view log_target = "dovedez::emulator";
constexpr std::uint32_t clock_period = 0x1FFFFF;  // milliseconds
constexpr int most_clicks = 4;                    // of one button between two answers

void describe(protocol::common::DeviceInfo& info) {
  info.mutable_firmware()->set_version("0.0.0");
  info.mutable_firmware()->set_hwid("9BA");
  for (std::uint32_t word = 0; word < 3; ++word) info.add_unique_id(word);
}

class Emulator {
 public:
  Emulator(Runtime& runtime, protocol::Link& link, std::function<void()> interrupt)
      : clock_(runtime.clock()),
        started_(clock_.steady()),
        link_(link),
        interrupt_(std::move(interrupt)),
        requests_(runtime.executor(), 2),
        led_fields_(runtime.executor(), 8) {
    requests_.wakes(link_.wakeup());
  }

  EmulatorHandle handle() { return EmulatorHandle(requests_); }

  Task<> emulator_task() {
    log::info(log_target, "Emulator started");
    for (;;) {
      auto request = requests_.try_receive();
      if (request) serve(*request);
      const auto arrived = protocol::next_message<Request>(link_.received());
      if (arrived && *arrived) co_await answer(**arrived);
      if (!request && !arrived) co_await link_.wakeup().wait();
    }
  }

 private:
  Response response_to(const Request& request) {
    if (request.cmd() >= client_proto::Reset && request.cmd() < client_proto::SetLeds) return {};
    Response response = std::exchange(clicks_, {});
    if (request.cmd() == client_proto::SetLeds) led_field_ = request.led_field();
    if (request.cmd() == client_proto::ReadDeviceInfo) {
      response.set_led_field(led_field_);
      describe(*response.mutable_device_info());
    }
    return response;
  }

  Task<> answer(const Request& request) {
    std::string payload = protocol::payload_of(response_to(request));
    const auto sent = co_await link_.send_message(std::move(payload));
    if (!sent) stop("The emulator could not answer", sent.error().message());
    if (request.cmd() == client_proto::SetLeds && !led_fields_.send(led_field_))
      log::warn(log_target, "Wanted to send an event, but no one would listen.");
  }

  void serve(EmulatorRequest& request) {
    if (auto* asked = std::get_if<Subscribe>(&request))
      respond(*asked, led_fields_.subscribe(), log_target, "GetEventStream");
    if (auto* asked = std::get_if<QueryLedField>(&request)) respond(*asked, led_field_, log_target, "LedField");
    if (const auto* click = std::get_if<Click>(&request)) {
      protocol::ClickTimes& times = protocol::clicks_of(clicks_, click->button);
      if (times.size() < most_clicks) times.Add((clock_.steady() - started_) / 1ms % clock_period);
      interrupt_();
    }
  }

  Clock& clock_;
  Clock::Steady started_;
  protocol::Link& link_;
  std::function<void()> interrupt_;
  Response clicks_;  // the next answer, as far as it is known
  std::uint32_t led_field_ = 0;
  Channel<EmulatorRequest> requests_;
  Broadcast<std::uint32_t> led_fields_;
};

}  // namespace

Task<LedFieldReceiver> EmulatorHandle::subscribe() const { return ask<Subscribe>(*queue_); }
Task<> EmulatorHandle::click(Button button) const { return tell(*queue_, Click{button}); }
Task<std::uint32_t> EmulatorHandle::led_field() const { return ask<QueryLedField>(*queue_); }

EmulatorHandle start(Runtime& runtime, utils::SerialLink serial, std::function<void()> interrupt) {
  protocol::Link& link = protocol::Link::start(runtime, std::move(serial));
  Emulator& emulator = runtime.make<Emulator>(runtime, link, std::move(interrupt));
  runtime.spawn(emulator.emulator_task());
  return emulator.handle();
}

Task<> automaton_task(Clock& clock, EmulatorHandle emulator) {
  std::minstd_rand generator(std::random_device{}());
  std::uniform_int_distribution<std::size_t> any_button(0, buttons.size() - 1);
  for (;;) {
    co_await clock.sleep(2s);
    const ButtonRow& row = buttons[any_button(generator)];
    log::info(log_target, "Triggering a random button press: {}", row.log_name);
    co_await emulator.click(row.button);
  }
}

}  // namespace dovedez::emulator
