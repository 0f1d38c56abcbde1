/* libprbmtrcs: named numbers, recorded cheaply from any thread and summed up in files.
 *
 * The library sets itself up when it is loaded, and only when METRICS_OUT_DIR is set. Its thread "metrics_io" then
 * writes a file every PROBEMETRICS_WRITE_SEC seconds (1800) and deletes those older than PROBEMETRICS_EXPIRATION_SEC
 * (604800). No call may be under way when it is unloaded. */
#ifndef PRBMTRCS_H
#define PRBMTRCS_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Starts nothing: 0 while recording, otherwise the error of the set-up, or EINPROGRESS when there was none. */
int probemetrics_init(void);
/* Any thread, without a lock. A name has 15 characters at most. */
void prbmtrcs_enqueue_data_point(const char* name, double value);
/* Deletes this program's files that were written before the cutoff, in UTC seconds. */
void scan_appdir(uint64_t cutoff);

#define PRBMTRCS_NAME_SEED 0xb61a94e3u
uint32_t quickmixhash32def(const void* data, size_t length, uint32_t seed);
/* Stores (old | set) & ~clear in one step and returns old. */
uint32_t atomic_bitset_spin(uint32_t* word, uint32_t set, uint32_t clear);

typedef struct minmaxmean_fp_bucket {
  uint32_t count;
  double min, max, mean;
} minmaxmean_fp_bucket;

/* Merges a summary of n values into the bucket. */
void minmaxmean_fp_bucket_update(minmaxmean_fp_bucket* bucket, unsigned n, double mean, double min, double max);
/* The two figures by which a reader finds a bucket that was altered. */
float minmaxmean_fp_bucket_representation_norm(const minmaxmean_fp_bucket* bucket);
uint32_t minmaxmean_fp_bucket_discrete_checksum(const minmaxmean_fp_bucket* bucket);

/* The wait-free queue of Adas and Friedman: records of one size, from many threads to one. The fields are its own. */
struct mpscq_buffer_list;
typedef struct mpscq {
  struct mpscq_buffer_list* garbage_head; /* retired buffers, oldest first */
  struct mpscq_buffer_list* garbage_tail;
  struct mpscq_buffer_list* head_of_queue;
  struct mpscq_buffer_list* tail_of_queue; /* atomic */
  uint64_t tail;                           /* atomic: the next ticket */
  size_t buffer_size;
  size_t data_size;
  size_t slot_stride;
  struct mpscq_buffer_list* spare; /* atomic */
} mpscq;

void mpscq_create(mpscq* queue, size_t data_size);
/* Any thread. Returns the low bits of the record's ticket. */
uint32_t mpscq_enquee(mpscq* queue, const void* record);
/* One thread. 1 when a record was copied out, 0 when none can be taken now. */
int mpscq_dequee(mpscq* queue, void* out);
void mpscq_destroy(mpscq* queue);

enum { WRITEOUT_NEW, WRITEOUT_IN_PROGRESS, WRITEOUT_SYNC_PENDING, WRITEOUT_FINISHED };
enum { WRITEOUT_FAILURE = 0x04, WRITEOUT_ABORTED = 0x08, WRITEOUT_SUCCESS = 0x10 };

/* One file on its way into the program's folder. It gets its final name only when it is whole and on the disk. */
typedef struct writeout {
  uint64_t utc_seconds, utc_nanoseconds;
  int destination_fd, temporary_fd;
  char* paths; /* the temporary path, and path_size bytes further the final one */
  size_t path_size;
  size_t chunk_written, file_written;
  uint8_t step;
  uint8_t status;
  int8_t retries;
  bool wants_data; /* the caller clears it when it has a new chunk */
  uint8_t flags;
  int error; /* of the last failure, as is the message */
  const char* message;
} writeout;

void create_writeout(writeout* file, int retries, uint64_t utc_seconds, uint64_t utc_nanoseconds);
/* Takes the same chunk until wants_data is set, and a length of 0 for the end. True once it has finished. */
bool tick_writeout(writeout* file, const char* data, size_t length, bool abort);
void destroy_writeout(writeout* file);

#ifdef __cplusplus
}
#endif

#endif
