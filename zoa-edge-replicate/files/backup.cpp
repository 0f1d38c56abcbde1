#include "zoa-edge-replicate/files/backup.h"

#include <array>
#include <unistd.h>
#include <utility>

#include "base/c_function.h"
#include "glib_support/error.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/archives.h"
#include "zoa-edge-replicate/files/backup_walk.h"
#include "zoa-edge-replicate/files/file_system.h"

namespace zoa_edge_replicate::files {

using namespace glib_support;

namespace {

constexpr std::uint64_t record_size = 512;

std::uint64_t round_up(std::uint64_t size, std::uint64_t unit) { return (size + unit - 1) / unit * unit; }
std::uint64_t data_size(const struct stat& status) { return S_ISREG(status.st_mode) ? status.st_size : 0; }

}  // namespace

// The second walk, on the worker.
class Backup::Writer {
 public:
  Writer(Backup& backup, std::uint64_t size) : backup_(backup), bytes_left_(size) { piece_.reserve(largest_hand_over); }

  bool write() {
    if (!open()) return false;
    const auto visit = [this](const std::string& path, const struct stat& status, int fd) {
      return write_header(path, status) && write_data(path, data_size(status), fd);
    };
    if (!walk(backup_.paths_, visit)) {
      backup_.cancel(Status::FileError);  // before the writer is freed, which would end the archive as if it were whole
      return false;
    }
    if (archive_write_close(archive_.get()) != ARCHIVE_OK) return archive_failed();
    return bytes_left_ == 0 ? backup_.hand_over(piece_, true) : files_changed();
  }

 private:
  bool open() {
    const auto refuse = [this](std::string_view text) {
      log_error("{}", text);
      backup_.cancel(Status::ArchiveError);
      return false;
    };
    archive* const writer = archive_.get();
    if (!writer) return refuse("Could not create archive");
    if (archive_write_set_format_ustar(writer) != ARCHIVE_OK) return refuse("Could not set archive format");
    if (archive_write_set_bytes_per_block(writer, archive_block_size) != ARCHIVE_OK) {
      return refuse("Could not set archive block size");
    }
    if (archive_write_set_bytes_in_last_block(writer, 0) != ARCHIVE_OK) return refuse("Could not set archive pad size");
    const auto take = [](archive*, void* self, const void* block, std::size_t length) noexcept -> la_ssize_t {
      return static_cast<Writer*>(self)->take_block({static_cast<const char*>(block), length}) ? length : -1;
    };
    return archive_write_open(writer, this, nullptr, take, nullptr) == ARCHIVE_OK || archive_failed();
  }

  bool write_header(const std::string& path, const struct stat& status) {
    const ArchiveEntry entry(archive_entry_new());
    archive_entry_copy_pathname(entry.get(), path.c_str());
    archive_entry_set_mode(entry.get(), status.st_mode);
    archive_entry_set_size(entry.get(), data_size(status));
    archive_entry_set_uid(entry.get(), status.st_uid);
    archive_entry_set_gid(entry.get(), status.st_gid);
    return archive_write_header(archive_.get(), entry.get()) == ARCHIVE_OK || archive_failed();
  }

  bool write_data(const std::string& path, std::uint64_t left, int fd) {
    std::array<char, 6 * archive_block_size> buffer;
    while (left > 0) {
      const ssize_t length =
          TEMP_FAILURE_RETRY(::read(fd, buffer.data(), std::min(left, std::uint64_t{buffer.size()})));
      if (length == 0) return files_changed();
      if (length < 0) {
        log_warning("Error during read of file {}: {}", path, errno_text());
        return false;
      }
      if (archive_write_data(archive_.get(), buffer.data(), length) != length) return archive_failed();
      left -= length;
    }
    return true;
  }

  // The last block stays here until the archive is closed: a consumer that got all bytes has a sound archive.
  bool take_block(std::string_view block) {
    if (!backup_.goes_on()) return false;
    if (block.size() > bytes_left_) return files_changed();
    if (piece_.size() + block.size() > largest_hand_over && !backup_.hand_over(piece_, false)) return false;
    piece_.append(block);
    bytes_left_ -= block.size();
    return true;
  }

  bool archive_failed() {
    if (backup_.goes_on()) {
      log_warning("Archive error {}: {}", archive_errno(archive_.get()), error_text(archive_.get()));
    }
    backup_.cancel(Status::ArchiveError);
    return false;
  }

  bool files_changed() {
    log_warning("The files changed during the backup.");
    backup_.cancel(Status::FileError);
    return false;
  }

  Backup& backup_;
  std::uint64_t bytes_left_;
  std::string piece_;
  const ArchiveWriter archive_{archive_write_new()};
};

Backup::Backup(Paths paths, std::function<void()> wake) : paths_(std::move(paths)), wake_(std::move(wake)) {
  piece_.reserve(largest_hand_over);
}

Backup::~Backup() {
  if (goes_on()) cancel(Status::Cancelled);
}

bool Backup::start() {
  if (offer().status != Status::Created) {
    log_warning("Backup operation already started.");
    return false;
  }
  status_ = Status::Indexing;
  ErrorOut error;
  thread_.reset(g_thread_try_new("backup", base::c_function<&Backup::work>, this, error));
  if (thread_) return true;
  log_error("Could not start backup thread. {}", error.message());
  status_ = Status::NoThread;
  return false;
}

Backup::Offer Backup::offer() const {
  const std::lock_guard lock(mutex_);
  return {status_, size_, piece_};
}

Backup::Offer Backup::wait_for_offer() const {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return !piece_.empty() || status_ < Status::Running; });
  return {status_, size_, piece_};
}

void Backup::notify_written() {
  {
    const std::lock_guard lock(mutex_);
    piece_.clear();
  }
  changed_.notify_all();
}

void* Backup::work() {
  log_info("Started backup operation...");
  if (index() && Writer(*this, offer().size).write()) log_info("Finished backup operation.");
  wake_();
  return nullptr;
}

bool Backup::index() {
  std::uint64_t size = 2 * record_size;  // the end of the archive
  const auto count = [&](const std::string& path, const struct stat& status, int) {
    if (!fits_ustar(path, S_ISDIR(status.st_mode), data_size(status))) {
      log_warning("The archive's format can't hold {}", path);
      cancel(Status::ArchiveError);
    }
    size += record_size + round_up(data_size(status), record_size);
    return goes_on();
  };
  if (!walk(paths_, count)) cancel(Status::FileError);
  const std::lock_guard lock(mutex_);
  if (status_ != Status::Indexing) return false;
  status_ = Status::Running;
  size_ = round_up(size, archive_block_size);
  return true;
}

// `piece` comes back as the empty buffer of the one before.
bool Backup::hand_over(std::string& piece, bool is_last) {
  {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return piece_.empty() || status_ != Status::Running; });
    if (status_ != Status::Running) return false;
    piece_.swap(piece);
    if (is_last) status_ = Status::Finished;
  }
  changed_.notify_all();
  wake_();
  return true;
}

// The first failure wins.
void Backup::cancel(Status reason) {
  {
    const std::lock_guard lock(mutex_);
    if (status_ <= Status::Finished) return;
    status_ = reason;
  }
  log_error("Backup cancelled with error code: {}", std::to_underlying(reason));
  changed_.notify_all();
}

bool Backup::goes_on() const { return offer().status >= Status::Running; }

}  // namespace zoa_edge_replicate::files
