#include "analytics/metrics/state.h"

#include <cstdlib>
#include <syslog.h>

uint32_t status;
char* exe_name;
char* out_dir_path;
char* app_out_dir_path;
char* ofile_prefix;
timespec load_time;
mpscq data_queue;
pthread_t io_thread;
int io_thread_efd = -1;
pthread_barrier_t io_lifecycle_barrier;
bucket_slot buckets[32];
char* string_storage;
size_t string_storage_size, string_storage_length;

namespace analytics::metrics {

// Not strerror: a translation may load a module, and the loader's lock is held while the I/O thread is joined.
void log_error(const char* what, int error) { syslog(LOG_ERR, "metrics:%s: %s", what, strerrordesc_np(error)); }

void exit_for_memory(size_t size) {
  syslog(LOG_ERR, "metrics:failed to malloc mem of size %zu", size);
  std::exit(1);
}

}  // namespace analytics::metrics
