#include "analytics/metrics/io_loop.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>
#include <unistd.h>
#include <utility>

#include "analytics/metrics/serializer.h"
#include "base/at_end.h"
#include "base/file_descriptor.h"

namespace analytics::metrics {

namespace {

constexpr int writeout_retries = 9;
constexpr intmax_t never = intmax_t{1} << 32;

std::optional<timespec> read_clock(clockid_t clock) {
  timespec now;
  if (clock_gettime(clock, &now) == 0) return now;
  log_error("clock_gettime failed", errno);
  return {};
}

intmax_t seconds_since_load(const timespec& now) {
  return now.tv_sec - load_time.tv_sec - (now.tv_nsec < load_time.tv_nsec);
}

}  // namespace

void IoLoop::run() {
  const base::FileDescriptor timer(timerfd_create(CLOCK_BOOTTIME, TFD_CLOEXEC | TFD_NONBLOCK));
  if (!timer) return log_error("timerfd_create", errno);

  struct Slot {
    intmax_t deadline, period;
    void (IoLoop::*action)(intmax_t);
  };
  const bool writes = periods_.write >= 1;
  const intmax_t period = writes ? std::min(periods_.write, never) : 3600;
  Slot slots[] = {
      {writes ? (period + 4) / 5 + 2 : never, period, &IoLoop::write_file},
      {periods_.expiration >= 1 ? 2 : never, period, &IoLoop::expire_files},
      {300, 600, nullptr},  // only folds: points that are too few to wake the thread
  };

  for (intmax_t armed = -1; !stopping_;) {
    const intmax_t nearest = std::ranges::min(slots, {}, &Slot::deadline).deadline;
    const itimerspec once{.it_value = {load_time.tv_sec + nearest, load_time.tv_nsec}};
    if (std::exchange(armed, nearest) != nearest &&
        timerfd_settime(timer.get(), TFD_TIMER_ABSTIME, &once, nullptr) != 0)
      return log_error("timerfd_settime", errno);

    pollfd awaited[] = {{io_thread_efd, POLLIN}, {timer.get(), POLLIN}};
    if (ppoll(awaited, std::size(awaited), nullptr, nullptr) < 0) {
      if (errno == EINTR) continue;  // the C library's own signals can't be blocked
      return log_error("ppoll error, will fail", errno);
    }
    uint64_t count = 0;
    if (awaited[0].revents) eventfd_read(io_thread_efd, &count);
    fold();
    if (!awaited[1].revents) continue;
    armed = -1;
    if (read(timer.get(), &count, sizeof count) < 0 && errno != EAGAIN) log_error("error reading timer fd", errno);

    const auto clock = read_clock(CLOCK_BOOTTIME);
    const intmax_t now = clock ? seconds_since_load(*clock) : nearest;
    for (Slot& slot : slots) {
      if (slot.deadline > now || stopping_) continue;
      if (slot.action) (this->*slot.action)(now);
      slot.deadline = now + slot.period;
    }
  }
}

void IoLoop::stop() {
  stopping_ = true;
  eventfd_write(io_thread_efd, 1);
}

void IoLoop::fold() {
  for (metric_point point; mpscq_dequee(&data_queue, &point);) table_.add(point);
}

void IoLoop::write_file(intmax_t now) {
  const intmax_t elapsed = now - std::exchange(last_write_, now);
  const auto utc = read_clock(CLOCK_REALTIME);
  if (!utc) return;

  writeout file;
  create_writeout(&file, writeout_retries, utc->tv_sec, utc->tv_nsec);
  const base::AtEnd destroy([&] { destroy_writeout(&file); });
  Serializer text(utc->tv_sec, elapsed);
  char chunk[8];
  size_t filled = 0;
  do {
    if (std::exchange(file.wants_data, false)) filled = text.probemetrics_serialize_buckets(chunk);
  } while (!tick_writeout(&file, chunk, filled, stopping_));
  table_.reset_statistics();  // also when the file was given up
}

void IoLoop::expire_files(intmax_t) {
  const auto utc = read_clock(CLOCK_REALTIME);
  if (utc && periods_.expiration < utc->tv_sec) scan_appdir(utc->tv_sec - periods_.expiration);
}

}  // namespace analytics::metrics
