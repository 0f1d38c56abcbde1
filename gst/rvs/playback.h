// The tracks of one recording, from the bin's start-up until it is back in NULL, and the seeks that they make together.
// Called under the bin's state lock, unless it says otherwise.
#pragma once

#include <atomic>

#include "gst/rvs/track.h"

namespace gst::rvs {

class Playback : public std::enable_shared_from_this<Playback> {
 public:
  Playback(GstElement* bin, std::shared_ptr<RecordingSource> source, std::shared_ptr<RecordingData> recording)
      : bin_(hold(bin)), source_(std::move(source)), recording_(std::move(recording)) {}

  // Makes the tracks, and asks for their first segments. Whatever the result, `dispose` follows.
  bool set_up(const std::function<void(GstPad*)>& serve_pad);
  void start();   // before READY to PAUSED
  void rewind();  // before PAUSED to READY
  void dispose();

  bool perform_seek(GstEvent* event);

  // From any thread, once it is set up.
  bool query(GstPad* pad, GstQuery* query);
  bool takes_error(GstObject* element);

 private:
  bool is_any_heard();  // or may yet be; from any thread

  const Element bin_;
  const std::shared_ptr<RecordingSource> source_;
  const std::shared_ptr<RecordingData> recording_;
  std::vector<std::shared_ptr<Track>> tracks_;
  std::atomic<int> pending_pads_ = 0;
  std::atomic<bool> all_announced_ = false;  // and applications have linked those that they want

  guint32 last_seqnum_ = GST_SEQNUM_INVALID;  // one seek arrives on every pad
  bool last_result_ = false;
};

}  // namespace gst::rvs
