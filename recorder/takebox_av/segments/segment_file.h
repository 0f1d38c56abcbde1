// The way from the muxer to a segment's descriptor, from where that stands: in an upload one segment follows the other.
// Owned by the open segment; the recording thread's. Errors are FFmpeg's codes.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>

#include "base/file_descriptor.h"
#include "base/owned.h"
#include "recorder/takebox_av/buffer/stop_state.h"
#include "recorder/takebox_av/encryption/segment_encryptor.h"

struct AVIOContext;

namespace recorder {

class SegmentFile {
 public:
  // `fragmented`: the muxer never goes back into what one of its calls has finished; an encryptor needs that.
  // `stage` is room that serves one segment after the other: fresh pages for each would cost more than the cipher.
  // `stop` says how long a pipe that nobody reads may hold the recording up.
  static std::expected<std::unique_ptr<SegmentFile>, int> open(base::FileDescriptor file, bool fragmented,
                                                               std::optional<SegmentEncryptor> encryptor, Bytes& stage,
                                                               StopState stop);

  AVIOContext* io() const { return io_.get(); }

  // After every call of the muxer, whose own result doesn't tell of every failure: 0, or the first error so far.
  int settle();
  std::uint64_t size() const { return end_ - begin_; }

  // One of these is the last call, and leaves the descriptor where the next segment is to begin.
  void keep() const;
  void discard() const;  // as far as the file allows

 private:
  static void free_io(AVIOContext* io);

  explicit SegmentFile(StopState stop) : stop_(stop) {}
  int write(std::uint8_t* bytes, int size);
  std::int64_t seek(std::int64_t position, int whence);
  int write_to_file(std::span<const std::uint8_t> bytes);
  std::expected<void, std::error_code> write_to_pipe(std::string_view content) const;
  bool wait_for_room() const;

  const StopState stop_;
  base::FileDescriptor file_;
  bool is_pipe_ = false, seekable_ = false;          // neither: a file that is only appended to
  std::int64_t begin_ = 0, position_ = 0, end_ = 0;  // in the file
  int error_ = 0;

  // What must not reach the file as it is, or what the muxer could not mend there, waits here until settle().
  struct Stage {
    Bytes& bytes;
    std::int64_t begin, position;  // as the muxer counts
  };
  std::optional<Stage> stage_;
  std::optional<SegmentEncryptor> encryptor_;

  base::Owned<AVIOContext, free_io> io_;
};

}  // namespace recorder
