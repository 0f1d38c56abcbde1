// A source and a demuxer inside the bin, which play one segment file after another. They run only from `play` to
// `stop`, and are out of the reach of the bin's own state changes otherwise. Called under the bin's state lock.
#pragma once

#include "base/file_descriptor.h"
#include "glib_support/signal_connection.h"
#include "gst/rvs/recording_data.h"

namespace gst::rvs {

class MediaStream {
 public:
  // On the demuxer's thread, for each of its pads.
  using OnPad = std::move_only_function<void(GstElement* demuxer, GstPad* pad)>;

  // None where an element is missing.
  static std::unique_ptr<MediaStream> create(GstElement* bin, const char* demuxer, const TrackData& track,
                                             OnPad on_pad);
  ~MediaStream();

  GstElement* demuxer() const { return demuxer_.get(); }
  bool has(GstObject* element) const {
    return element == GST_OBJECT_CAST(source_.get()) || element == GST_OBJECT_CAST(demuxer_.get());
  }

  // While the bin is on its way up, that takes them along.
  bool play(base::FileDescriptor file, bool bin_is_changing);
  // Waits for the demuxer's thread, which must not be held up downstream.
  void stop();

 private:
  GstBin* bin_ = nullptr;  // once both are in it
  Element source_, demuxer_;
  glib_support::SignalConnection pad_added_;
};

}  // namespace gst::rvs
