// The factory's tests of an accessory whose application runs. Their results are lines on standard output, which
// carries nothing else.
#pragma once

#include <span>

#include "dovedez/client/handle.h"

namespace dovedez::prodtest {

enum class TestOutcome : std::uint8_t { Passed, Failed };

// "error", and a line with what there is of the step and the text.
TestOutcome print_error_text(std::string_view step, std::string_view text);
TestOutcome print_error(std::string_view step, const client::ClientError& error);

struct Accessory {
  Clock& clock;
  client::ClientHandle client;
  client::EventReceiver events;
};

Task<TestOutcome> communication(Accessory& accessory);
Task<TestOutcome> deviceinfo(Accessory& accessory);
Task<TestOutcome> readbutton(Accessory& accessory, std::uint64_t timeout_ms);
Task<TestOutcome> setled(Accessory& accessory, std::span<const std::string> names);
Task<TestOutcome> setledreadbutton(Accessory& accessory, std::string_view name, std::uint64_t timeout_ms);

}  // namespace dovedez::prodtest
