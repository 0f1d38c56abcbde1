// GStreamer's things as values that let go of them by themselves.
#pragma once

#include <gst/gst.h>
#include <string>

#include "base/owned.h"

namespace gst {

inline void release_object(void* object) { gst_object_unref(object); }
inline void release_mini_object(void* object) { gst_mini_object_unref(static_cast<GstMiniObject*>(object)); }

using Element = base::Owned<GstElement, release_object>;
using Pad = base::Owned<GstPad, release_object>;
using Caps = base::Owned<GstCaps, release_mini_object>;
using Event = base::Owned<GstEvent, release_mini_object>;

// Takes a new, floating object; or a further reference to one that somebody else holds.
template <class T>
base::Owned<T, release_object> share(T* object) {
  return base::Owned<T, release_object>(object ? static_cast<T*>(gst_object_ref_sink(object)) : nullptr);
}

// An element's state lock, which its own thread may take again.
class StateLock {
 public:
  explicit StateLock(GstElement* element) : element_(element) { GST_STATE_LOCK(element_); }
  StateLock(const StateLock&) = delete;
  ~StateLock() { GST_STATE_UNLOCK(element_); }

 private:
  GstElement* element_;
};

}  // namespace gst
