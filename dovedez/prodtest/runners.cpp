#include "dovedez/prodtest/runners.h"

#include <unistd.h>

#include "audio_common/time_limit.h"
#include "base/files.h"

namespace dovedez::prodtest {

namespace {

using enum TestOutcome;

constexpr int polls_of_communication = 30;

TestOutcome print(TestOutcome outcome, std::string_view lines) {
  if (const auto written = base::write_all(STDOUT_FILENO, lines); !written)
    stop("failed printing to stdout", written.error().message());
  return outcome;
}

void forget_events(Accessory& accessory) {
  while (accessory.events.try_next()) {
  }
}

// What the lock says begins the wait anew.
Task<TestOutcome> next_button(Accessory& accessory, std::uint64_t timeout_ms) {
  for (;;) {
    const Clock::Steady deadline = accessory.clock.steady() + saturated_milliseconds(timeout_ms);
    const auto event = co_await audio_common::before(accessory.clock, deadline, accessory.events.next());
    if (!event) co_return print(Failed, "timeout\n");
    if (!*event) stop("broadcast channel was closed");
    if ((*event)->is_click()) co_return print(Passed, fmt::format("button_{}\n", row_of((*event)->button).name));
  }
}

}  // namespace

TestOutcome print_error_text(std::string_view step, std::string_view text) {
  return print(Failed, fmt::format("error\n{}{}{}\n", step, step.empty() ? "" : ": ", text));
}

TestOutcome print_error(std::string_view step, const client::ClientError& error) {
  return print_error_text(step, error.text());
}

Task<TestOutcome> communication(Accessory& accessory) {
  co_await accessory.client.echo_random_data();
  for (int poll = 0; poll < polls_of_communication; ++poll) {
    const auto polled = co_await accessory.client.poll_now();
    if (!polled) co_return print_error("poll now", polled.error());
  }
  const auto counted = co_await accessory.client.get_statistics();
  if (counted.messages_sent != 0 && counted.no_responses == 0 && counted.errors == 0) co_return Passed;
  co_return print(Failed, fmt::format("error\nmessages_sent={}\nlost_messages={}\ncrc_errors={}\n",
                                      counted.messages_sent, counted.no_responses, counted.errors));
}

Task<TestOutcome> deviceinfo(Accessory& accessory) {
  const auto info = co_await accessory.client.device_info();
  if (!info) co_return print_error("fetch deviceinfo", info.error());
  const auto firmware = info->firmware.value_or(protocol::FirmwareInfo());
  co_return print(Passed,
                  fmt::format("fw_version={}\nhwid={}\n{}", firmware.version, firmware.hwid, info->identity_lines()));
}

Task<TestOutcome> readbutton(Accessory& accessory, std::uint64_t timeout_ms) {
  forget_events(accessory);
  return next_button(accessory, timeout_ms);
}

Task<TestOutcome> setled(Accessory& accessory, std::span<const std::string> names) {
  LedSet leds;
  for (const std::string& name : names) {
    const auto button = button_named(name);
    if (!button) co_return print(Failed, "error\n");
    leds.set(*button, true);
  }
  const auto set = co_await accessory.client.set_leds(leds);
  co_return set ? Passed : print_error("setting led", set.error());
}

Task<TestOutcome> setledreadbutton(Accessory& accessory, std::string_view name, std::uint64_t timeout_ms) {
  forget_events(accessory);
  const auto button = button_named(name);
  if (!button) co_return print(Failed, "error\n");
  LedSet leds;
  leds.set(*button, true);
  const auto lit = co_await accessory.client.set_leds(leds);
  if (!lit) co_return print_error("setting led on", lit.error());
  const TestOutcome outcome = co_await next_button(accessory, timeout_ms);
  leds.set(*button, false);
  const auto dark = co_await accessory.client.set_leds(leds);
  co_return dark ? outcome : print_error("setting led on", dark.error());
}

}  // namespace dovedez::prodtest
