/* The least that a click needs, as the peer of dovedez in click.py: wait, write, read, emit.
 * click_relay TTY INTERRUPT */
#include <fcntl.h>
#include <sys/epoll.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

int main(int argc, char** argv) {
  static const char poll_frame[] = {0x7E, 0x7C, (char)0x81, 0x7E};
  if (argc != 3) return 2;
  const int tty = open(argv[1], O_RDWR | O_NOCTTY), line = open(argv[2], O_RDONLY | O_NONBLOCK);
  const int epoll = epoll_create1(0);
  struct epoll_event event = {.events = EPOLLIN | EPOLLPRI | EPOLLET};
  sd_bus* bus;
  if (tty < 0 || epoll_ctl(epoll, EPOLL_CTL_ADD, line, &event) != 0 || sd_bus_open_system(&bus) < 0) return 1;

  char answer[256];
  while (epoll_wait(epoll, &event, 1, -1) == 1 && write(tty, poll_frame, sizeof poll_frame) > 0 &&
         read(tty, answer, sizeof answer) > 0) {
    sd_bus_emit_signal(bus, "/com/dizo/Zeva1/Com", "com.dizo.Zeva1.Com", "SingleClickedButton", "s", "mute");
    sd_bus_flush(bus);
  }
  return 0;
}
