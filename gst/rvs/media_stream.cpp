#include "gst/rvs/media_stream.h"

#include <fmt/core.h>

#include "gst/support/element.h"

namespace gst::rvs {

namespace {

Element make(const char* factory, const TrackData& track) {
  Element element = share(gst_element_factory_make(factory, nullptr));
  if (!element) return nullptr;
  const std::string name = fmt::format("{}_{}", GST_OBJECT_NAME(element.get()), track.media_prefix().front());
  gst_element_set_name(element.get(), name.c_str());
  gst_element_set_locked_state(element.get(), true);
  return element;
}

}  // namespace

std::unique_ptr<MediaStream> MediaStream::create(GstElement* bin, const char* demuxer, const TrackData& track,
                                                 OnPad on_pad) {
  auto stream = std::make_unique<MediaStream>();
  stream->source_ = make("rvsfdsrc", track);
  stream->demuxer_ = make(demuxer, track);
  if (!stream->source_ || !stream->demuxer_) return nullptr;
  if (std::string_view(demuxer) == "matroskademux") set(stream->demuxer(), "max-gap-time", guint64{0});
  stream->bin_ = GST_BIN_CAST(bin);
  gst_bin_add_many(stream->bin_, stream->source_.get(), stream->demuxer(), nullptr);
  if (!gst_element_link(stream->source_.get(), stream->demuxer())) return nullptr;
  stream->pad_added_ =
      glib_support::connect<void(GstElement*, GstPad*)>(stream->demuxer(), "pad-added", std::move(on_pad));
  return stream;
}

MediaStream::~MediaStream() {
  if (!bin_) return;
  stop();
  gst_bin_remove_many(bin_, source_.get(), demuxer(), nullptr);
}

bool MediaStream::play(base::FileDescriptor file, bool bin_is_changing) {
  set(source_.get(), "fd", file.release());
  gst_element_set_locked_state(source_.get(), false);
  gst_element_set_locked_state(demuxer(), false);
  if (bin_is_changing && GST_STATE(bin_) == GST_STATE_NULL) return true;
  // The demuxer pulls: it needs an open source, but one that hasn't begun to push.
  if (gst_element_set_state(source_.get(), GST_STATE_READY) == GST_STATE_CHANGE_FAILURE) return false;
  if (bin_is_changing) return gst_element_set_state(demuxer(), GST_STATE_READY) != GST_STATE_CHANGE_FAILURE;
  return gst_element_sync_state_with_parent(demuxer()) && gst_element_sync_state_with_parent(source_.get());
}

void MediaStream::stop() {
  for (GstElement* const element : {demuxer(), source_.get()}) {
    gst_element_set_locked_state(element, true);
    gst_element_set_state(element, GST_STATE_NULL);
  }
}

}  // namespace gst::rvs
