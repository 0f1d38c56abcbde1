#include "dovedez/utils/baud_rate.h"

#include <asm/termbits.h>
#include <sys/ioctl.h>

namespace dovedez::utils {

bool set_baud_rate(int tty, std::uint32_t rate) {
  termios2 settings;
  if (::ioctl(tty, TCGETS2, &settings) != 0) return false;
  settings.c_cflag = (settings.c_cflag & ~(CBAUD | CIBAUD)) | BOTHER;
  settings.c_ispeed = settings.c_ospeed = rate;
  return ::ioctl(tty, TCSETS2, &settings) == 0;
}

std::optional<std::uint32_t> baud_rate_of(int tty) {
  termios2 settings;
  if (::ioctl(tty, TCGETS2, &settings) != 0) return std::nullopt;
  return settings.c_ospeed;
}

}  // namespace dovedez::utils
