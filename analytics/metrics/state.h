// The library's state, which it exports under these names for debuggers. The loading thread writes it before the I/O
// thread starts and after that has ended; the table of buckets and its arena belong to the I/O thread.
#pragma once

#include <cstring>
#include <ctime>
#include <pthread.h>

#include "analytics/metrics/prbmtrcs.h"

struct bucket_slot {
  uint32_t name, next;  // 1 + an offset into string_storage, which moves when it grows; 0 for none
  minmaxmean_fp_bucket bucket;
};

extern "C" {
extern uint32_t status;
extern char* exe_name;
extern char* out_dir_path;
extern char* app_out_dir_path;  // with a final '/'
extern char* ofile_prefix;
extern timespec load_time;  // CLOCK_BOOTTIME
extern mpscq data_queue;
extern pthread_t io_thread;
extern int io_thread_efd;
extern pthread_barrier_t io_lifecycle_barrier;
extern bucket_slot buckets[32];
extern char* string_storage;
extern size_t string_storage_size, string_storage_length;
}

namespace analytics::metrics {

inline constexpr uint32_t thread_created = 2, thread_running = 4;  // the bits of `status`

struct metric_point {
  uint32_t hash;
  char name[16];
  uint32_t zero;
  double value;
};
static_assert(sizeof(metric_point) == 32 && offsetof(metric_point, value) == 24);

// Logs "metrics:<what>: <reason>".
void log_error(const char* what, int error);
[[noreturn]] void exit_for_memory(size_t size);

}  // namespace analytics::metrics
