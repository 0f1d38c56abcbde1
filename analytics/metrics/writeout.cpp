// The steps of a writeout. Its record is the caller's and plain C, so the descriptors in it are closed by hand.
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <string_view>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>
#include <utility>

#include "analytics/common/assertion.h"
#include "analytics/metrics/state.h"

namespace {

enum Step : uint8_t { make_paths, open_temporary, write_text, reserve_name, move_into_place, sync_folder };
enum class Outcome { next_step, pause, failure };

const char* folder() { return app_out_dir_path ? app_out_dir_path : ""; }
char* temporary_path(const writeout& file) { return file.paths; }
char* final_path(const writeout& file) { return file.paths + file.path_size; }

Outcome record(writeout& file, const char* message) {
  file.error = errno;
  file.message = message;
  file.flags |= WRITEOUT_FAILURE;
  return Outcome::failure;
}

bool close_descriptor(int& fd) { return fd == -1 || ::close(std::exchange(fd, -1)) == 0; }

// Fails while recording is off: there is no folder then.
bool format_template(const writeout& file, char* path, const char* suffix) {
  errno = EINVAL;
  if (!ofile_prefix) return false;
  const int length = std::snprintf(path, file.path_size, "%s/%s_%ju_XXXXXX%s", folder(), ofile_prefix,
                                   uintmax_t{file.utc_seconds}, suffix);
  return length > 0 && std::cmp_less(length, file.path_size);
}

int create_unique(char* path, std::string_view suffix) {
  return ::mkostemps(path, static_cast<int>(suffix.size()), O_CLOEXEC | O_EXCL | O_CREAT);
}

Outcome write_chunk(writeout& file, const char* data, size_t length) {
  if (::lseek(file.temporary_fd, static_cast<off_t>(file.file_written), SEEK_SET) < 0)
    return record(file, "lseek into tmpfile failed");
  const size_t done = std::min(file.chunk_written, length);
  const ssize_t written = ::write(file.temporary_fd, data + done, length - done);
  if (written < 0) return errno == EAGAIN ? Outcome::pause : record(file, "error writing tmpfile");
  file.file_written += written;
  file.chunk_written = done + written;
  if (file.chunk_written == length) {
    file.chunk_written = 0;
    file.wants_data = true;
  }
  return Outcome::pause;
}

// Fails only where another try may help.
Outcome sync_directory(writeout& file) {
  int directory = ::open(folder(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (directory < 0) return record(file, "failed to open outdir");
  bool again = false;
  if (::fsync(directory) != 0) {
    record(file, "error fsyncing outdir");
    again = file.error == EAGAIN || file.error == EIO || file.error == ENOSPC;
  }
  if (!close_descriptor(directory)) record(file, "error closing outdir");
  return again ? Outcome::failure : Outcome::next_step;
}

Outcome run_step(writeout& file, const char* data, size_t length) {
  switch (file.step) {
    case make_paths:
      file.path_size = std::strlen(folder()) + (ofile_prefix ? std::strlen(ofile_prefix) : 0) + 39;
      file.paths = static_cast<char*>(std::calloc(2, file.path_size));
      if (!file.paths) return record(file, "failed to malloc paths");
      file.step = open_temporary;
      return Outcome::pause;
    case open_temporary:
      if (!format_template(file, temporary_path(file), ".json.tmp"))
        return record(file, "failed to snprintf path template");
      file.temporary_fd = create_unique(temporary_path(file), ".json.tmp");
      if (file.temporary_fd < 0) return record(file, "mkostemps failed");
      file.chunk_written = file.file_written = 0;
      return Outcome::next_step;
    case write_text:
      if (length > 0) return write_chunk(file, data, length);
      if (::fsync(file.temporary_fd) != 0) return record(file, "fsync tmpfile failed");
      return close_descriptor(file.temporary_fd) ? Outcome::next_step : record(file, "error closing tmpfile");
    case reserve_name:
      if (!format_template(file, final_path(file), ".json"))
        return record(file, "failed to snprintf destinastion path template");
      file.destination_fd = create_unique(final_path(file), ".json");
      return file.destination_fd >= 0 ? Outcome::next_step : record(file, "mkostmp of destination file failed");
    case move_into_place:
      if (::chmod(temporary_path(file), 0644) != 0) {
        record(file, "fchmod of tempfile failed");
        if (file.error == EPERM) syslog(LOG_ERR, "EPERM: Failed chmod datafile.");
      }
      if (std::rename(temporary_path(file), final_path(file)) != 0) return record(file, "failed to rename output file");
      return Outcome::next_step;
    default:
      return sync_directory(file);
  }
}

bool finish(writeout& file, uint8_t flag) {
  close_descriptor(file.temporary_fd);
  if (!close_descriptor(file.destination_fd)) record(file, "error closing dstfile fd");
  file.flags |= flag;
  file.status = WRITEOUT_FINISHED;
  return true;
}

}  // namespace

void create_writeout(writeout* file, int retries, uint64_t utc_seconds, uint64_t utc_nanoseconds) {
  analytics::require(file, "this != NULL", __func__);
  *file = {.utc_seconds = utc_seconds,
           .utc_nanoseconds = utc_nanoseconds,
           .destination_fd = -1,
           .temporary_fd = -1,
           .retries = static_cast<int8_t>(std::clamp(retries, 0, 127)),
           .wants_data = true};
}

bool tick_writeout(writeout* file, const char* data, size_t length, bool abort) {
  analytics::require(file, "this != NULL", __func__);
  if (file->status == WRITEOUT_FINISHED) return true;
  if (abort || file->retries == 0) {
    if (file->step == sync_folder) sync_directory(*file);
    return finish(*file, WRITEOUT_ABORTED);
  }

  const auto before = std::pair(file->step, file->status);
  Outcome outcome;
  while ((outcome = run_step(*file, data, length)) == Outcome::next_step) {
    if (file->step == sync_folder) return finish(*file, WRITEOUT_SUCCESS);
    ++file->step;
  }
  file->status = file->step == sync_folder ? WRITEOUT_SYNC_PENDING : WRITEOUT_IN_PROGRESS;
  // A tick that got further than the last one is free.
  if (outcome == Outcome::failure && before == std::pair(file->step, file->status)) --file->retries;
  return false;
}

void destroy_writeout(writeout* file) {
  analytics::require(file, "this != NULL", __func__);
  std::free(std::exchange(file->paths, nullptr));
  close_descriptor(file->temporary_fd);
  close_descriptor(file->destination_fd);
}
