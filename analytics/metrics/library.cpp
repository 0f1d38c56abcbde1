// Loading, unloading, and the way of a point into the queue.
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <optional>
#include <string>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include "analytics/common/status_word.h"
#include "analytics/metrics/io_loop.h"
#include "base/at_end.h"
#include "base/file_descriptor.h"

namespace analytics::metrics {

namespace {

void read_seconds(const char* variable, intmax_t& seconds) {
  const char* text = secure_getenv(variable);
  if (intmax_t value; text && std::sscanf(text, "%jd", &value) == 1) seconds = value;
}

std::string unique_prefix() {
  uint16_t random = 0;
  const base::FileDescriptor device(open("/dev/urandom", O_RDONLY | O_CLOEXEC));
  if (!device || read(device.get(), &random, sizeof random) != sizeof random) random = 0xffff;
  char prefix[41];
  std::snprintf(prefix, sizeof prefix, "%jd-%02jx-%02x", intmax_t{getpid()}, static_cast<uintmax_t>(getppid()), random);
  return prefix;
}

// Owns what the exported variables point at.
class Library {
 public:
  Library() {
    clock_gettime(CLOCK_BOOTTIME, &load_time);
    if (!find_folders()) return;
    Periods periods;
    read_seconds("PROBEMETRICS_EXPIRATION_SEC", periods.expiration);
    read_seconds("PROBEMETRICS_WRITE_SEC", periods.write);
    ofile_prefix = (prefix_ = unique_prefix()).data();
    mpscq_create(&data_queue, sizeof(metric_point));
    loop_.emplace(table_, periods);
    start_thread();
  }

  ~Library() {
    if (getpid() != process_) return;  // a forked child has no thread to wait for
    if (has_bits(status, thread_created)) {
      loop_->stop();
      if (const int error = pthread_join(io_thread, nullptr))
        syslog(LOG_WARNING, "metrics:Unexpected return from pthread_join(): %s", strerrordesc_np(error));
      succeeds("Unexpected return from pthread_barrier_destroy()", pthread_barrier_destroy(&io_lifecycle_barrier));
    }
    if (ofile_prefix) mpscq_destroy(&data_queue);
    exe_name = out_dir_path = app_out_dir_path = ofile_prefix = nullptr;
    io_thread_efd = -1;
  }

  int setup_error() const { return setup_error_; }

 private:
  bool succeeds(const char* what, int error) {
    if (error == 0) return true;
    log_error(what, error);
    setup_error_ = error;
    return false;
  }

  void make_folder(const char* path, const char* failure) {
    struct stat found;
    if (stat(path, &found) != 0 && mkdir(path, 0700) != 0 && errno != EEXIST) succeeds(failure, errno);
  }

  bool find_folders() {
    std::error_code error;
    program_ = std::filesystem::read_symlink("/proc/self/exe", error).filename();
    if (succeeds("error reading exe path", error.value())) exe_name = program_.data();

    const char* folder = secure_getenv("METRICS_OUT_DIR");
    if (!folder) return false;
    out_dir_path = (folder_ = folder).data();
    make_folder(out_dir_path, "mkdir(metrics output dir) failed");
    if (!exe_name) return false;
    app_out_dir_path = (program_folder_ = folder_ + '/' + program_ + '/').data();
    make_folder(app_out_dir_path, "mkdir(output dir) failed");
    return true;
  }

  void start_thread() {
    pthread_attr_t attributes;
    if (!succeeds("pthread_attr_init error", pthread_attr_init(&attributes))) return;
    const base::AtEnd destroy([&] {
      if (const int error = pthread_attr_destroy(&attributes))
        log_error("Unexpected return from pthread_attr_destroy()", error);
    });
    const size_t stack = std::max<size_t>(PTHREAD_STACK_MIN, 0xe000);
    if (!succeeds("pthread_attr_setstacksize error", pthread_attr_setstacksize(&attributes, stack))) return;
    if (!succeeds("pthread_attr_setguardsize error", pthread_attr_setguardsize(&attributes, 8192))) return;
    wake_ = base::FileDescriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    if (!succeeds("eventfd fail", wake_ ? 0 : errno)) return;
    io_thread_efd = wake_.get();
    if (!succeeds("pthread_barrier_init error", pthread_barrier_init(&io_lifecycle_barrier, nullptr, 2))) return;

    if (!succeeds("Unexpected return from pthread_create()", pthread_create(&io_thread, &attributes, run, &*loop_)))
      return;
    atomic_bitset_spin(status, thread_created, 0);
    succeeds("Unexpected return from pthread_setname_np()", pthread_setname_np(io_thread, "metrics_io"));
    pthread_barrier_wait(&io_lifecycle_barrier);
  }

  static void* run(void* loop) noexcept {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, nullptr);
    atomic_bitset_spin(status, thread_running, 0);
    pthread_barrier_wait(&io_lifecycle_barrier);
    static_cast<IoLoop*>(loop)->run();
    atomic_bitset_spin(status, 0, thread_running);  // after an error too, or points would pile up
    return nullptr;
  }

  const pid_t process_ = getpid();
  int setup_error_ = 0;
  std::string program_, folder_, program_folder_, prefix_;
  BucketTable table_;
  base::FileDescriptor wake_;
  std::optional<IoLoop> loop_;
};

Library library;

}  // namespace

}  // namespace analytics::metrics

using namespace analytics::metrics;

int probemetrics_init() {
  if (analytics::has_bits(status, thread_running)) return 0;
  return library.setup_error() ? library.setup_error() : EINPROGRESS;
}

void prbmtrcs_enqueue_data_point(const char* name, double value) {
  if (!analytics::has_bits(status, thread_running)) return;
  metric_point point{.value = value};
  const size_t length = strnlen(name, sizeof point.name);
  if (length == sizeof point.name)
    return syslog(LOG_ERR, "metrics:data name \"%s\" of length %zu is too long", name, length);
  std::memcpy(point.name, name, length);
  point.hash = quickmixhash32def(point.name, length + 1, PRBMTRCS_NAME_SEED);
  if (mpscq_enquee(&data_queue, &point) % 32 == 15) eventfd_write(io_thread_efd, 1);
}
