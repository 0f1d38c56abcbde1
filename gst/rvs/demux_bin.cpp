#include "gst/rvs/demux_bin.h"

#include <fmt/core.h>
#include <utility>

#include "gst/rvs/recording_services.h"

namespace gst::rvs {

namespace {

GstFormat utc_format;  // from the class's making on

bool is_convert_range(GstQuery* query) {
  const GstStructure* const structure = gst_query_get_structure(query);
  return GST_QUERY_TYPE(query) == GST_QUERY_CUSTOM && structure && gst_structure_has_name(structure, "ConvertRange");
}

std::unexpected<Failure> not_found(std::string text, std::string debug = {}) {
  return std::unexpected(resource_failure(GST_RESOURCE_ERROR_NOT_FOUND, std::move(text), std::move(debug)));
}

}  // namespace

template <Text DemuxBin::Properties::*member>
void DemuxBin::add_text_property(GstBinClass* klass, const char* name, const char* nick, const char* blurb) {
  Type::add_property(
      klass, g_param_spec_string(name, nick, blurb, nullptr, read_write),
      [](DemuxBin& bin, const GValue* value) {
        const std::lock_guard lock(bin.mutex_);
        bin.properties_.*member = text_of(value);
      },
      [](DemuxBin& bin, GValue* value) {
        const std::lock_guard lock(bin.mutex_);
        set_text(value, bin.properties_.*member);
      });
}

void DemuxBin::describe(GstBinClass* klass) {
  GstElementClass* const element = GST_ELEMENT_CLASS(klass);
  gst_element_class_set_static_metadata(
      element, "RVS Demuxer", "Src",
      "Src that takes an rvs recording or an rvs onvif recording group and creates one virtual media stream.", author);
  for (const char* const name : {"video_%u", "audio_%u"})
    add_pad_template(klass, name, GST_PAD_SRC, GST_PAD_SOMETIMES, "ANY");
  add_text_property<&Properties::recording_id>(
      klass, "recording-id", "Recording ID",
      "ID of the Recording. Can not be combined with the recording-group-id property");
  add_text_property<&Properties::group_id>(
      klass, "recording-group-id", "Recording Group ID",
      "ID of the Recording Group. Can not be combined with the recording-id property");
  add_text_property<&Properties::disk_id>(klass, "disk-id", "DiskID", "The disk (optional)");
  Type::add_property(
      klass,
      g_param_spec_boolean("use-system-bus", "Use system bus", "If the rvs service runs on the system bus (default)",
                           true, GParamFlags(read_write | G_PARAM_CONSTRUCT)),
      [](DemuxBin& bin, const GValue* value) {
        const std::lock_guard lock(bin.mutex_);
        bin.properties_.use_system_bus = g_value_get_boolean(value);
      },
      [](DemuxBin& bin, GValue* value) {
        const std::lock_guard lock(bin.mutex_);
        g_value_set_boolean(value, bin.properties_.use_system_bus);
      });
  element->change_state = Type::Method<&DemuxBin::change_state>();
  element->send_event = Type::Method<&DemuxBin::send_event>();
  element->query = Type::Method<&DemuxBin::query>();
  klass->handle_message = Type::Method<&DemuxBin::handle_message>();
  utc_format = gst_format_register("utc", "UTC time");
}

DemuxBin::DemuxBin(GstElement* element)
    : make_source([](bool use_system_bus) { return std::make_shared<RecordingServices>(use_system_bus); }),
      element_(element) {}

std::shared_ptr<Playback> DemuxBin::playback() {
  const std::lock_guard lock(mutex_);
  return playback_;
}

GstStateChangeReturn DemuxBin::change_state(GstStateChange change) {
  if (change == GST_STATE_CHANGE_NULL_TO_READY && !start_up()) return GST_STATE_CHANGE_FAILURE;
  if (change == GST_STATE_CHANGE_READY_TO_PAUSED) playback()->start();
  if (change == GST_STATE_CHANGE_PAUSED_TO_READY) playback()->rewind();
  const GstStateChangeReturn result = Type::parent()->change_state(element_, change);
  if (result == GST_STATE_CHANGE_FAILURE && change == GST_STATE_CHANGE_READY_TO_PAUSED) playback()->rewind();
  if (change == GST_STATE_CHANGE_READY_TO_NULL ||
      (result == GST_STATE_CHANGE_FAILURE && change == GST_STATE_CHANGE_NULL_TO_READY))
    clean_up();
  return result;
}

std::expected<void, Failure> DemuxBin::find_recording() {
  std::unique_lock lock(mutex_);
  Properties set = properties_;
  std::shared_ptr<RecordingData> recording = recording_;
  lock.unlock();

  const std::string recording_id = set.recording_id.value_or(""), group_id = set.group_id.value_or("");
  const std::string ids = fmt::format("recording-id='{}', recording-group-id='{}'", set.recording_id.value_or("(NULL)"),
                                      set.group_id.value_or("(NULL)"));
  if (!recording_id.empty() && !group_id.empty())
    return not_found("Specifying recording-id and recording-group-id is not allowed.", ids);
  if (recording_id.empty() && group_id.empty()) return not_found("Neither recording-id nor recording-group-id is set.");

  const std::shared_ptr<RecordingSource> source = make_source(set.use_system_bus);
  if (set.disk_id.value_or("").empty()) {
    const Result<std::string> disk = source->find_disk(group_id, recording_id);
    if (!disk) {
      const std::string name = remote_error_name(disk.error());
      return not_found("Could not find recording: " + (name.empty() ? disk.error().message : name), ids);
    }
    set.disk_id = *disk;
  }
  if (!recording || !recording->matches(*set.disk_id, group_id, recording_id))
    recording = source->create_recording_data(*set.disk_id, group_id, recording_id);

  lock.lock();
  properties_.disk_id = set.disk_id;
  source_ = source;
  recording_ = recording;
  if (!recording) return not_found(fmt::format("No recording {}, disk-id='{}'", ids, *set.disk_id));
  return {};
}

bool DemuxBin::start_up() {
  if (const auto found = find_recording(); !found) {
    post(element_, found.error());
    return false;
  }
  const auto made = std::make_shared<Playback>(element_, source_, recording_);
  if (!made->set_up([this](GstPad* pad) { serve_pad(pad); })) {
    made->dispose();
    return false;
  }
  const std::lock_guard lock(mutex_);
  playback_ = made;
  return true;
}

void DemuxBin::clean_up() {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<Playback> ending = std::exchange(playback_, nullptr);
  lock.unlock();
  if (ending) ending->dispose();
}

// Somebody may still hold a pad that was removed: then it has no parent.
void DemuxBin::serve_pad(GstPad* pad) {
  gst_pad_set_event_function(pad, [](GstPad*, GstObject* bin, GstEvent* event) noexcept -> gboolean {
    if (bin) return Type::of(bin).send_event(event);
    gst_event_unref(event);
    return false;
  });
  gst_pad_set_query_function(pad, [](GstPad* asked, GstObject* bin, GstQuery* query) noexcept -> gboolean {
    return bin ? Type::of(bin).query_pad(asked, query) : gst_pad_query_default(asked, nullptr, query);
  });
}

// All others than seeks stop here.
gboolean DemuxBin::send_event(GstEvent* given) {
  const Event event(given);
  if (GST_EVENT_TYPE(given) != GST_EVENT_SEEK) return true;
  const StateLock turn(element_);
  const std::shared_ptr<Playback> current = playback();
  return current && current->perform_seek(given);
}

gboolean DemuxBin::query(GstQuery* query) {
  if (is_convert_range(query)) return convert_range(gst_query_writable_structure(query));
  return Type::parent()->query(element_, query);
}

gboolean DemuxBin::query_pad(GstPad* pad, GstQuery* asked) {
  if (is_convert_range(asked)) return query(asked);
  const std::shared_ptr<Playback> current = playback();
  return current && current->query(pad, asked);
}

void DemuxBin::handle_message(GstMessage* message) {
  const std::shared_ptr<Playback> current = GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR ? playback() : nullptr;
  if (current && current->takes_error(GST_MESSAGE_SRC(message))) return gst_message_unref(message);
  Type::parent<GstBinClass>()->handle_message(GST_BIN_CAST(element_), message);
}

bool DemuxBin::convert_range(GstStructure* range) {
  std::unique_lock lock(mutex_);
  const auto recording = recording_;
  const auto source = source_;
  lock.unlock();
  int from, to;
  gint64 start = -1, stop = -1;
  if (!recording || recording->tracks.empty() || !gst_structure_get_enum(range, "src_format", GST_TYPE_FORMAT, &from) ||
      !gst_structure_get_enum(range, "dest_format", GST_TYPE_FORMAT, &to))
    return false;
  gst_structure_get_int64(range, "src_start", &start);
  gst_structure_get_int64(range, "src_stop", &stop);
  const Interval given{Time(start), Time(stop)};
  const bool to_utc = from == GST_FORMAT_TIME && to == int(utc_format);
  if (!to_utc && !(from == int(utc_format) && to == GST_FORMAT_TIME)) return false;
  if (given.start != no_time && given.start > given.stop) return false;

  const auto convert = [&](Time time) {
    return to_utc ? recording->stream_to_utc(time) : recording->utc_to_stream(time);
  };
  Result<Interval> converted = Interval{convert(given.start), convert(given.stop)};
  if ((converted->start == no_time) != (given.start == no_time) ||
      (converted->stop == no_time) != (given.stop == no_time))
    converted = to_utc ? source->stream_to_utc(*recording, given) : source->utc_to_stream(*recording, given);
  if (!converted) {
    post(element_,
         {GST_LIBRARY_ERROR, GST_LIBRARY_ERROR_FAILED,
          to_utc ? "Failed to convert stream time to utc interval." : "Failed to convert utc interval to stream time.",
          converted.error().message});
    return false;
  }
  gst_structure_set(range, "dest_start", G_TYPE_INT64, gint64(converted->start), "dest_stop", G_TYPE_INT64,
                    gint64(converted->stop), nullptr);
  return true;
}

}  // namespace gst::rvs
