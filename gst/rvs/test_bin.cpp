#include "gst/rvs/test_bin.h"

#include <fcntl.h>

#include "gst/rvs/demux_bin.h"
#include "gst/rvs/recording_services.h"

namespace gst::rvs {

namespace {

constexpr Time recording_start = 1 * GST_SECOND, recording_stop = 6 * GST_SECOND;

struct Files {
  Text video_location, video_mime, audio_location, audio_mime;
};

// The disk and the conversions are still the services'.
class LocalFiles final : public RecordingServices {
 public:
  LocalFiles(bool use_system_bus, Files files) : RecordingServices(use_system_bus), files_(std::move(files)) {}

  std::shared_ptr<RecordingData> create_recording_data(const std::string& disk_id, const std::string& group_id,
                                                       const std::string& recording_id) override {
    std::vector<TrackData> tracks;
    const auto add = [&](const char* name, const std::string& mime) {
      tracks.push_back({name, "matroska", Caps(gst_caps_new_empty_simple(mime.c_str()))});
    };
    if (files_.video_location) add("video_track", files_.video_mime.value_or("video/x-h264"));
    if (files_.audio_location) add("audio_track", files_.audio_mime.value_or("audio/opus"));
    const Span span{recording_id.empty() ? group_id : recording_id, recording_start, recording_stop};
    return std::make_shared<RecordingData>(disk_id, group_id, span, std::move(tracks));
  }

  std::unique_ptr<SegmentSearch> get_segment(SegmentRequest request) override {
    const Text& location = request.track.name == "video_track" ? files_.video_location : files_.audio_location;
    if (request.start != recording_start) {
      request.answer(std::nullopt);
    } else {
      base::FileDescriptor file(::open(location.value_or("").c_str(), O_RDONLY | O_CLOEXEC));
      request.answer(SegmentData{request.recording_id, recording_start, recording_stop, 0, std::move(file)});
    }
    return nullptr;
  }

 private:
  Files files_;
};

class TestBin {
 public:
  using Parent = DemuxBin::Type::Instance;
  using ParentClass = GstBinClass;
  using Type = ElementType<TestBin>;
  static constexpr auto type_name = "GstRvsDemuxTestBin";
  static GType parent_type() { return DemuxBin::Type::get(); }

  static void describe(GstBinClass* klass) {
    gst_element_class_set_static_metadata(
        GST_ELEMENT_CLASS(klass), "RVS Demuxer test", "Src",
        "Src that takes one video container and/or one audio container and creates one virtual media stream.", author);
    add_property<&Files::video_location>(klass, "video-location", "Video location",
                                         "Path of a matroska containing a video track");
    add_property<&Files::video_mime>(klass, "video-mime", "Video mime type", "Video mime of the track");
    add_property<&Files::audio_location>(klass, "audio-location", "Audio location",
                                         "Path of a matroska containing an audio track");
    add_property<&Files::audio_mime>(klass, "audio-mime", "Audio mime type", "Audio mime of the track");
  }

  explicit TestBin(GstElement* element) {
    DemuxBin::Type::of(element).make_source = [this](bool use_system_bus) {
      return std::make_shared<LocalFiles>(use_system_bus, files_);
    };
  }

 private:
  template <Text Files::*member>
  static void add_property(GstBinClass* klass, const char* name, const char* nick, const char* blurb) {
    Type::add_property(
        klass, g_param_spec_string(name, nick, blurb, nullptr, read_write),
        [](TestBin& bin, const GValue* value) { bin.files_.*member = text_of(value); },
        [](TestBin& bin, GValue* value) { set_text(value, bin.files_.*member); });
  }

  Files files_;
};

}  // namespace

GType test_bin_type() { return TestBin::Type::get(); }

}  // namespace gst::rvs
