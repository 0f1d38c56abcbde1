// A tty's exact rate, through termios2, whose header can't stand beside <termios.h>.
#pragma once

#include <cstdint>
#include <optional>

namespace dovedez::utils {

bool set_baud_rate(int tty, std::uint32_t rate);  // false with errno
std::optional<std::uint32_t> baud_rate_of(int tty);

}  // namespace dovedez::utils
