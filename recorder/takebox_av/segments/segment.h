// One container file while it is written: FFmpeg's muxer over a SegmentFile. One that is destroyed before it was
// finished leaves nothing in the file. Owned by its writer; the recording thread's. Failures are logged, and an I/O
// error is reported to the storage service.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/owned.h"
#include "recorder/readers/readerkit/packet.h"
#include "recorder/takebox_av/common/stream_settings.h"
#include "recorder/takebox_av/parameters.h"

struct AVFormatContext;
struct encryption_data;

namespace recorder {

class SegmentFile;

class Segment {
 public:
  struct Description {
    std::string file_name;  // without its extension, or "fd:N"
    bool is_descriptor;
    StreamSettings video, audio;
    std::uint64_t number;  // from 1
    std::int64_t start;    // of its first packet, in microseconds since the epoch
    encryption_data* encryption;
    std::vector<std::uint8_t>& stage;  // see SegmentFile
  };

  // Writes the header. In CMAF `first` is given the segment's wall-clock time.
  static std::unique_ptr<Segment> begin(takebox_av_parameters& parameters, const Description& description,
                                        AVPacket& first);
  ~Segment();

  bool write(AVPacket& packet, AVRational time_base);  // leaves the packet empty
  bool finish(const std::string& name);

  // Until it is finished: its header and its packets, which the muxer may be holding back. Then its size in the file.
  std::uint64_t bytes() const { return bytes_; }

 private:
  static void free_muxer(AVFormatContext* muxer);

  explicit Segment(takebox_av_parameters& parameters);
  bool open_file(const Description& description, const std::string& path);
  bool write_header(const Description& description, AVPacket& first);
  int outcome(int muxer_result);
  void report(int error) const;

  takebox_av_parameters& parameters_;
  std::string url_;
  std::unique_ptr<SegmentFile> file_;  // none for a format that needs none
  base::Owned<AVFormatContext, free_muxer> muxer_;
  std::vector<std::int64_t> earliest_;  // decoding time that each stream's next packet may have, in its time base
  std::uint64_t bytes_ = 0;
  bool finished_ = false;
};

}  // namespace recorder
