// The output that writes the whole recording into one file of the upload service, which takes the closing of that file
// as the recording's end. Its segments follow each other there.
#pragma once

#include "base/file_descriptor.h"
#include "recorder/takebox_av/outputs/output.h"

namespace recorder {

class SingleUpload final : public Output {
 public:
  // Lifts the parameters' segment limits.
  static glib_support::Result<OwnedOutput> create(takebox_av_parameters& parameters);

 private:
  using Output::Output;

  glib_support::Result<const char*> begin_track(bool has_video, std::int64_t start) override;
  bool begin_segment(const char*, std::int64_t) override { return true; }
  int segment_descriptor(const char*) override { return file_.get(); }
  void end_track(const char*, std::int64_t) override { file_ = {}; }

  base::FileDescriptor file_;
};

}  // namespace recorder
