#include "dovedez/zeva_detector/detector.h"

#include "audio_common/device_events.h"
#include "audio_common/time_limit.h"
#include "dovedez/utils/systemd.h"
#include "dovedez/zeva/conf.h"
#include "dovedez/zeva_detector/detection_machine.h"

namespace dovedez::zeva_detector {

namespace {

using zeva::ControlMode;
using Outcome = std::expected<void, std::string>;

constexpr std::string_view log_target = "dovedez::zeva_detector";
constexpr auto line_wait = 2s;
constexpr auto settle_time = 1s;  // of quiet, before the edges are looked at
constexpr auto detection_lost_time = 130s;
constexpr auto unit_wait = 50s;

constexpr const char* client_unit = "dovedez";
constexpr const char* loopback_unit = "dovedez-loopback";
constexpr const char* port_unit = "rozivuze";  // applies the system configuration, and ends

Task<Outcome> units_follow(Clock& clock, ControlMode mode) {
  if (mode == ControlMode::on) co_return co_await utils::wait_for_unit_state(clock, client_unit, "active");
  if (mode == ControlMode::loopback) co_return co_await utils::wait_for_unit_state(clock, loopback_unit, "active");
  if (mode == ControlMode::prod_test) co_return Outcome();
  const Outcome client = co_await utils::wait_for_unit_state(clock, client_unit, "inactive");
  const Outcome loopback = co_await utils::wait_for_unit_state(clock, loopback_unit, "inactive");
  co_return client ? loopback : client;
}

Task<Outcome> in_time(Clock& clock, Task<Outcome> wait, const char* too_late) {
  const auto outcome = co_await audio_common::before(clock, clock.steady() + unit_wait, std::move(wait));
  co_return outcome.value_or(std::unexpected(too_late));
}

class Detector {
 public:
  Detector(Runtime& runtime, ControlMode mode)
      : clock_(runtime.clock()),
        state_{mode == ControlMode::loopback, mode},
        machine_(clock_.steady()),
        port_events_({"-r", "port=1", "topic2=Port"}, log_target, clock_),
        wakeup_(runtime.executor()),
        requests_(runtime.executor(), 2),
        lines_(runtime.executor(), 16),
        events_(runtime.executor(), 8) {
    requests_.wakes(wakeup_);
    lines_.wakes(wakeup_);
  }

  DetectorHandle handle() { return DetectorHandle(requests_); }

  // While detection is off the queue fills, and the rest stays in the pipe.
  Task<> read_lines() {
    for (;;) {
      auto line = co_await port_events_.next();
      co_await lines_.send(std::move(line));
    }
  }

  Task<> detector_task() {
    for (;;) {
      auto request = requests_.try_receive();
      if (request) co_await serve(*request);
      const bool read = detecting() && take_line();
      if (detecting()) act_on_time();
      if (!read && requests_.size() == 0) co_await clock_.wait_until(next_due(), wakeup_);
    }
  }

 private:
  bool detecting() const { return state_.mode == ControlMode::off && !state_.loopback; }
  Clock::Steady next_due() const { return detecting() ? std::min(quiet_at_, detected_ ? lost_at_ : never) : never; }

  bool take_line() {
    const auto line = lines_.try_receive();
    if (!line) return false;
    if (*line)
      machine_.step(**line, clock_.steady());
    else
      machine_.drop_event();  // vazuzedod has ended, and is started again
    quiet_at_ = clock_.steady() + (machine_.inside_event() ? line_wait : settle_time);
    return true;
  }

  void act_on_time() {
    if (clock_.steady() >= quiet_at_) {
      quiet_at_ = never;
      if (machine_.inside_event()) {
        log::warn(log_target, "Timeout occured while reading stdout");
        machine_.drop_event();
      }
      if (machine_.verify_signal()) {
        if (!detected_) log::info(log_target, "Zeva device detected in the I/O port");
        set_detected(true);
      }
    }
    if (detected_ && clock_.steady() >= lost_at_) {
      log::info(log_target, "Detection lost");
      set_detected(false);
    }
  }

  void set_detected(bool detected) {
    if (std::exchange(detected_, detected) != detected && !events_.send(DetectorEvent::Detected))
      log::warn(log_target, "Wanted to send an Detected event, but no one would listen.");
    lost_at_ = clock_.steady() + detection_lost_time;
  }

  Task<> serve(DetectorRequest& request) {
    if (auto* asked = std::get_if<Subscribe>(&request))
      respond(*asked, events_.subscribe(), log_target, "GetEventStream");
    if (auto* asked = std::get_if<GetState>(&request)) respond(*asked, state_, log_target, "Mode");
    if (auto* asked = std::get_if<GetDetected>(&request)) respond(*asked, detected_, log_target, "Detected");
    if (auto* asked = std::get_if<SetState>(&request)) {
      Outcome outcome = co_await switch_to(asked->state);
      asked->reply.send(std::move(outcome));
    }
  }

  Task<Outcome> switch_to(PortState wanted) {
    if (wanted.mode != state_.mode) {
      const bool stored = co_await zeva::ZevaSystemConf::store(wanted.mode);
      if (!stored) co_return std::unexpected("unable to write configuration");
      if (!events_.send(is_enabled(wanted.mode) ? DetectorEvent::Enabled : DetectorEvent::Disabled))
        log::warn(log_target, "Wanted to send an Enabled/Disabled event, but no one would listen.");
    }
    if (!detecting()) {
      machine_.drop_event();
      lost_at_ = clock_.steady() + detection_lost_time;
    }
    state_ = wanted;

    auto units = units_follow(clock_, wanted.mode);
    Outcome outcome = co_await in_time(clock_, std::move(units), "service start timed out for some reason :).");
    if (outcome) {
      if (wanted.mode == ControlMode::on) set_detected(false);
      auto port = utils::wait_for_unit_state(clock_, port_unit, "inactive");
      outcome = co_await in_time(clock_, std::move(port), "service start timed out for some other reason :)).");
    }
    if (wanted.loopback) set_detected(true);  // the emulator is always there
    co_return outcome;
  }

  Clock& clock_;
  PortState state_;
  bool detected_ = false;
  DetectionMachine machine_;
  Clock::Steady quiet_at_ = never, lost_at_ = never;
  audio_common::DeviceEventLines port_events_;
  Wakeup wakeup_;
  Channel<DetectorRequest> requests_;
  Channel<std::optional<std::string>> lines_;
  Broadcast<DetectorEvent> events_;
};

}  // namespace

Task<EventReceiver> DetectorHandle::subscribe() const { return ask<Subscribe>(*queue_); }
Task<PortState> DetectorHandle::request() const { return ask<GetState>(*queue_); }
Task<Outcome> DetectorHandle::set_enabled(PortState state) const { return ask<SetState>(*queue_, state); }
Task<bool> DetectorHandle::state() const { return ask<GetDetected>(*queue_); }

Task<DetectorHandle> start(Runtime& runtime) {
  const auto mode = zeva::ZevaSystemConf::load();
  if (!mode) co_await zeva::ZevaSystemConf::store(ControlMode::off);
  Detector& detector = runtime.make<Detector>(runtime, mode.value_or(ControlMode::off));
  runtime.spawn(detector.read_lines());
  runtime.spawn(detector.detector_task());
  co_return detector.handle();
}

}  // namespace dovedez::zeva_detector
