#include "recorder/takebox_av/segments/segment_file.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <fcntl.h>
#include <poll.h>
#include <utility>

#include "base/at_end.h"
#include "base/c_function.h"
#include "base/files.h"
#include "recorder/takebox_av/common/log.h"

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/mem.h>
}

namespace recorder {

constexpr std::size_t largest_kept_stage = 1 << 20;

void SegmentFile::free_io(AVIOContext* io) {
  av_free(io->buffer);
  avio_context_free(&io);
}

std::expected<std::unique_ptr<SegmentFile>, int> SegmentFile::open(base::FileDescriptor file, bool fragmented,
                                                                   std::optional<SegmentEncryptor> encryptor,
                                                                   Bytes& stage, StopState stop) {
  std::unique_ptr<SegmentFile> self(new SegmentFile(stop));
  const off_t offset = lseek(file.get(), 0, SEEK_CUR);
  self->is_pipe_ = offset < 0;
  self->seekable_ = !self->is_pipe_ && !(fcntl(file.get(), F_GETFL) & O_APPEND);
  self->begin_ = self->position_ = self->end_ = self->seekable_ ? offset : 0;
  self->file_ = std::move(file);
  if (encryptor || (fragmented && !self->seekable_)) self->stage_.emplace(Stage{stage, self->begin_, self->begin_});
  stage.clear();
  self->encryptor_ = std::move(encryptor);

  constexpr int buffer_size = 64 << 10;
  base::Owned<unsigned char, av_free> buffer(static_cast<unsigned char*>(av_malloc(buffer_size)));
  if (!buffer) return std::unexpected(AVERROR(ENOMEM));
  self->io_.reset(avio_alloc_context(buffer.get(), buffer_size, 1, self.get(), nullptr,
                                     base::c_function<&SegmentFile::write>,
                                     self->seekable_ || self->stage_ ? base::c_function<&SegmentFile::seek> : nullptr));
  if (!self->io_) return std::unexpected(AVERROR(ENOMEM));
  buffer.release();
  self->io_->pos = self->begin_;  // so the muxer's offsets count from the start of the whole file
  return self;
}

int SegmentFile::write(std::uint8_t* bytes, int size) {
  if (!stage_) return write_to_file({bytes, static_cast<std::size_t>(size)}) < 0 ? error_ : size;
  const std::size_t at = stage_->position - stage_->begin;
  if (at + size > stage_->bytes.size()) stage_->bytes.resize(at + size);
  std::copy_n(bytes, size, stage_->bytes.begin() + at);
  stage_->position += size;
  return size;
}

std::int64_t SegmentFile::seek(std::int64_t position, int whence) {
  if (whence == AVSEEK_SIZE) return stage_ ? stage_->begin + std::ssize(stage_->bytes) : end_;
  if (whence != SEEK_SET || position < (stage_ ? stage_->begin : begin_)) return error_ = AVERROR(EINVAL);
  if (stage_) return stage_->position = position;
  if (lseek(file_.get(), position, SEEK_SET) < 0) return error_ = AVERROR(errno);
  return position_ = position;
}

int SegmentFile::write_to_file(std::span<const std::uint8_t> bytes) {
  if (error_) return error_;
  const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  const auto written = is_pipe_ ? write_to_pipe(content) : base::write_all(file_.get(), content);
  if (!written) return error_ = AVERROR(written.error().value());
  position_ += bytes.size();
  end_ = std::max(end_, position_);
  return 0;
}

// In pieces that never block where there is room.
std::expected<void, std::error_code> SegmentFile::write_to_pipe(std::string_view content) const {
  while (!content.empty()) {
    if (!wait_for_room()) return std::unexpected(std::make_error_code(std::errc::timed_out));
    const ssize_t written = ::write(file_.get(), content.data(), std::min<std::size_t>(content.size(), PIPE_BUF));
    if (written < 0 && errno != EAGAIN && errno != EINTR)
      return std::unexpected(std::error_code(errno, std::generic_category()));
    if (written > 0) content.remove_prefix(written);
  }
  return {};
}

bool SegmentFile::wait_for_room() const {
  using Clock = std::chrono::steady_clock;
  Clock::time_point begin = Clock::now();
  pollfd room{file_.get(), POLLOUT};
  while (poll(&room, 1, 1000) < 1) {  // a signal ends it early
    const auto patience = stop_.patience();
    if (!patience) {
      begin = Clock::now();
    } else if (Clock::now() - begin >= *patience) {
      return false;
    }
  }
  return true;
}

int SegmentFile::settle() {
  if (io_->buf_ptr != io_->buffer || io_->buf_ptr_max != io_->buffer) avio_flush(io_.get());
  if (!error_) error_ = io_->error;
  if (error_ || !stage_ || stage_->bytes.empty()) return error_;

  Bytes& bytes = stage_->bytes;
  const base::AtEnd empty([&] {
    bytes.clear();
    if (bytes.capacity() > largest_kept_stage) bytes.shrink_to_fit();
  });
  const std::int64_t position = std::exchange(stage_->begin, stage_->begin + bytes.size());
  if (!encryptor_) return write_to_file(bytes);
  const auto encrypted = encryptor_->encrypt(bytes, position, [this](auto piece) { write_to_file(piece); });
  if (encrypted) return error_;
  log_error("Failed to encrypt segment: {}", encrypted.error());
  return error_ = AVERROR_INVALIDDATA;
}

void SegmentFile::keep() const {
  if (seekable_ && position_ != end_) lseek(file_.get(), end_, SEEK_SET);
}

void SegmentFile::discard() const {
  if (seekable_ && ftruncate(file_.get(), begin_) == 0) lseek(file_.get(), begin_, SEEK_SET);
}

}  // namespace recorder
