// What each subcommand runs as the process's main task. Its result is the exit status.
#pragma once

#include "dovedez/main/options.h"
#include "dovedez/runtime.h"
#include "dovedez/utils/serial_link.h"

namespace dovedez::main {

inline constexpr std::string_view log_target = "dovedez";

Task<int> run_client(Runtime& runtime, const Options& options);
Task<int> run_loopback(Runtime& runtime, const Options& options);
Task<int> run_test(Runtime& runtime, const Options& options);
Task<int> run_detect(Runtime& runtime, const Options& options);

// The one of options.command, on a loop of its own.
int block_on(const Options& options);

// The tty as it is now, with what waits in it discarded. Its absence is logged.
std::optional<utils::SerialLink> open_port(std::uint32_t baud_rate);
void flush_or_stop(utils::SerialLink& serial);

}  // namespace dovedez::main
