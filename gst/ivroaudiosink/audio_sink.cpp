// The element "ivroaudiosink": an alsasink on the device that the audio routing service names for its "source-id".
#include "gst/ivroaudiosink/registration.h"
#include "gst/support/element.h"

namespace gst::ivroaudiosink {

namespace {

constexpr gint64 default_latency_time = 10000, default_buffer_time = 200000;

class AudioSink {
 public:
  using Parent = GstBin;
  using ParentClass = GstBinClass;
  using Type = ElementType<AudioSink>;
  static constexpr auto type_name = "GstDizoAudioSink";
  static constexpr auto parent_type = gst_bin_get_type;

  static void describe(GstBinClass* klass) {
    gst_element_class_set_static_metadata(GST_ELEMENT_CLASS(klass), "Dizo Audio Sink", "Sink",
                                          "Audio sink for Dizo audio system", author);
    add_pad_template(klass, "sink", GST_PAD_SINK, GST_PAD_ALWAYS,
                     "audio/x-raw, format=S16LE, channels=(int)[1, 2], rate=48000");
    Type::add_property(
        klass,
        g_param_spec_string("source-id", "Source ID",
                            "Register the name of the application to use as source id.Changes will only take effect in "
                            "GST_STATE_CHANGE_NULL_TO_READY.",
                            nullptr, read_write),
        [](AudioSink& sink, const GValue* value) { sink.registration_.set_name(text_of(value)); },
        [](AudioSink& sink, GValue* value) { set_text(value, sink.registration_.name()); });
    Type::add_child_property<&AudioSink::audiosink_>(
        klass, g_param_spec_int64("latency-time", "Latency Time",
                                  "The minimum amount of data to read in each iteration in microseconds", 1, G_MAXINT64,
                                  default_latency_time, read_write));
    Type::add_child_property<&AudioSink::audiosink_>(
        klass, g_param_spec_int64("buffer-time", "Buffer Time", "Size of audio buffer time in microseconds", 1,
                                  G_MAXINT64, default_buffer_time, read_write));
    Type::add_child_property<&AudioSink::audiosink_>(
        klass,
        g_param_spec_boolean("async", "Async", "Perform asynchronous state changes if set to TRUE", true, read_write));
    Type::add_child_property<&AudioSink::audiosink_>(
        klass, g_param_spec_boolean("sync", "Sync", "Sync on the clock", true, read_write));
    Type::add_property(
        klass,
        g_param_spec_boolean("unregister", "Unregister", "Unregister device when removing ivroaudiosink.", false,
                             read_write),
        [](AudioSink& sink, const GValue* value) { sink.unregister_ = g_value_get_boolean(value); },
        [](AudioSink& sink, GValue* value) { g_value_set_boolean(value, sink.unregister_); });
    GST_ELEMENT_CLASS(klass)->change_state = Type::Method<&AudioSink::change_state>();
    G_OBJECT_CLASS(klass)->dispose = Type::Method<&AudioSink::dispose>();
  }

  explicit AudioSink(GstElement* element) : element_(element) {
    Row row(element, "ivroaudiosink");
    audiosink_ = row.append("alsasink");
    set(audiosink_, "latency-time", default_latency_time, "buffer-time", default_buffer_time, "async", TRUE, "sync",
        TRUE);
    row.show_pad("sink");
  }

 private:
  GstStateChangeReturn change_state(GstStateChange change) {
    if (change == GST_STATE_CHANGE_NULL_TO_READY) {
      const Text device = registration_.wait_for_device(std::chrono::seconds(10));
      if (!device) return GST_STATE_CHANGE_FAILURE;
      set(audiosink_, "device", device->c_str());
    }
    return Type::parent()->change_state(element_, change);
  }

  void dispose() {
    audiosink_ = nullptr;
    Type::parent<GObjectClass>()->dispose(G_OBJECT(element_));
    registration_.end(unregister_);
  }

  GstElement* const element_;
  GstElement* audiosink_;  // the bin's
  Registration registration_;
  bool unregister_ = false;
};

gboolean register_element(GstPlugin* plugin) noexcept {
  return gst_element_register(plugin, "ivroaudiosink", GST_RANK_NONE, AudioSink::Type::get());
}

}  // namespace

}  // namespace gst::ivroaudiosink

#define PACKAGE "ivroaudiosink"
GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, ivroaudiosink, "Audio sink for Dizo audio system",
                  gst::ivroaudiosink::register_element, "0.1.0", GST_LICENSE_UNKNOWN, PACKAGE, "Unknown package origin")
