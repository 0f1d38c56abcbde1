// The element "rvsdemuxbin": a stored recording, or a group of them, as one stream with a pad for each track.
// It needs a main loop on the default context.
#pragma once

#include "gst/rvs/playback.h"
#include "gst/support/element.h"

namespace gst::rvs {

class DemuxBin {
 public:
  using Parent = GstBin;
  using ParentClass = GstBinClass;
  using Type = ElementType<DemuxBin>;
  static constexpr auto type_name = "GstRvsDemuxBin";
  static constexpr auto parent_type = gst_bin_get_type;
  static void describe(GstBinClass* klass);

  explicit DemuxBin(GstElement* element);

  // Called at every start-up. A derived element puts its own in place, when it is made.
  std::function<std::shared_ptr<RecordingSource>(bool use_system_bus)> make_source;

 private:
  struct Properties {
    Text recording_id, group_id, disk_id;
    bool use_system_bus = true;
  };
  template <Text Properties::*member>
  static void add_text_property(GstBinClass* klass, const char* name, const char* nick, const char* blurb);

  GstStateChangeReturn change_state(GstStateChange change);
  std::expected<void, Failure> find_recording();
  bool start_up();
  void clean_up();
  void serve_pad(GstPad* pad);
  gboolean send_event(GstEvent* event);
  gboolean query(GstQuery* query);
  gboolean query_pad(GstPad* pad, GstQuery* query);
  void handle_message(GstMessage* message);
  bool convert_range(GstStructure* range);
  std::shared_ptr<Playback> playback();

  GstElement* const element_;

  std::mutex mutex_;  // for all below; never held while anything waits
  Properties properties_;
  std::shared_ptr<RecordingSource> source_;
  std::shared_ptr<RecordingData> recording_;  // kept for the next start-up with the same ids
  std::shared_ptr<Playback> playback_;
};

}  // namespace gst::rvs
