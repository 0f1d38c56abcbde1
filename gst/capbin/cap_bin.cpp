// The element "capbin": captures from an ALSA device, and tells with "is-active" whether that device is fed.
#include <mutex>
#include <utility>

#include "glib_support/handles.h"
#include "gst/capbin/control_listener.h"
#include "gst/support/element.h"

namespace gst::capbin {

namespace {

// The listener's hold on a bin, which may end at any time.
class WeakElement {
 public:
  explicit WeakElement(GstElement* element) { g_weak_ref_init(&reference_, element); }
  WeakElement(const WeakElement&) = delete;
  ~WeakElement() { g_weak_ref_clear(&reference_); }
  Element lock() { return Element(static_cast<GstElement*>(g_weak_ref_get(&reference_))); }

 private:
  GWeakRef reference_;
};

class CapBin {
 public:
  using Parent = GstBin;
  using ParentClass = GstBinClass;
  using Type = ElementType<CapBin>;
  static constexpr auto type_name = "GstCapBin";
  static constexpr auto parent_type = gst_bin_get_type;

  static void describe(GstBinClass* klass) {
    gst_element_class_set_static_metadata(
        GST_ELEMENT_CLASS(klass), "Cap Bin", "Cap/Bin",
        "Uses ALSA ctl handler with alsasrc & some common elements between netrecv/netsend", author);
    add_pad_template(klass, "src", GST_PAD_SRC, GST_PAD_ALWAYS,
                     "audio/x-raw, format=(string){S16LE,S32LE}, channels=(int)[1, 2], rate=(int){8000, 16000, 32000, "
                     "44100, 48000}");
    // alsasrc takes no name as "default" itself.
    Type::add_child_property<&CapBin::alsasrc_>(
        klass, g_param_spec_string("device", "Device", "ALSA device", "default", read_write));
    Type::add_child_property<&CapBin::alsasrc_>(
        klass,
        g_param_spec_int64("latency-time", "Latency Time", "What is read at a time, in microseconds", 1, G_MAXINT64,
                           10000, read_write),
        [](CapBin& bin, const GValue* value) {
          constexpr guint64 three_periods = 3 * GST_USECOND;
          set(bin.queue_, "max-size-time",
              std::min<guint64>(g_value_get_int64(value), G_MAXUINT64 / three_periods) * three_periods);
        });
    Type::add_child_property<&CapBin::alsasrc_>(
        klass, g_param_spec_int64("buffer-time", "Buffer Time", "Size of the device's buffer, in microseconds", 1,
                                  G_MAXINT64, 200000, read_write));
    Type::add_child_property<&CapBin::queue_>(
        klass, g_param_spec_uint64("min-threshold-time", "Min. threshold",
                                   "What the queue holds before it hands on, in nanoseconds", 0, G_MAXUINT64, 0,
                                   GParamFlags(read_write | GST_PARAM_MUTABLE_PLAYING)));
    Type::add_child_property<&CapBin::capsfilter_>(
        klass, g_param_spec_boxed("caps", "Caps", "The format to deliver", GST_TYPE_CAPS,
                                  GParamFlags(read_write | GST_PARAM_MUTABLE_PAUSED)));
    is_active_signal_ = g_signal_new("is-active", G_TYPE_FROM_CLASS(klass), G_SIGNAL_RUN_LAST, 0, nullptr, nullptr,
                                     nullptr, G_TYPE_NONE, 1, G_TYPE_BOOLEAN);
    GST_ELEMENT_CLASS(klass)->change_state = Type::Method<&CapBin::change_state>();
  }

  explicit CapBin(GstElement* element) : element_(element) {
    constexpr int retimestamp = 1, drop_old_buffers = 2;
    Row row(element, "capbin");
    alsasrc_ = row.append("alsasrc");
    set(alsasrc_, "use-driver-timestamps", FALSE, "slave-method", retimestamp);
    queue_ = row.append("queue");
    set(queue_, "max-size-buffers", 3u, "max-size-bytes", 0u, "leaky", drop_old_buffers, "silent", TRUE);
    row.append("audioconvert");
    row.append("audioresample");
    capsfilter_ = row.append("capsfilter");
    row.show_pad("src");
  }

 private:
  GstStateChangeReturn change_state(GstStateChange change) {
    if (change == GST_STATE_CHANGE_NULL_TO_READY)
      if (const char* const failure = look_at_device()) {
        log_failure(failure);
        return GST_STATE_CHANGE_FAILURE;
      }
    return Type::parent()->change_state(element_, change);
  }

  // What failed, if anything.
  const char* look_at_device() {
    glib_support::Text name;
    g_object_get(element_, "device", base::out(name).address(), nullptr);
    const std::optional<DeviceInfo> device = read_device_info(name ? name.get() : "default");
    if (!device) return "failed to get ALSA device info";
    {
      const std::lock_guard lock(mutex_);
      device_ = *device;
    }
    if (device->loopback) {
      auto watch = watch_controls(*device, [weak = std::make_shared<WeakElement>(element_)] {
        if (const Element bin = weak->lock()) Type::of(bin.get()).announce_state();
      });
      if (!watch) return "failed to setup ALSA listener";
      watch_ = std::move(watch);
    }
    return announce_state() ? nullptr : "failed to get initial ALSA state";
  }

  bool announce_state() {
    const glib_support::Text name(gst_element_get_name(element_));
    std::unique_lock lock(mutex_);
    const std::optional<bool> active = device_.loopback ? read_slave_active(device_, name.get()) : true;
    if (!active) return false;
    slave_active_ = *active;
    // One thread announces at a time, so that the last word is the present state; a handler may do anything.
    if (std::exchange(announcing_, true)) return true;
    while (active_ != slave_active_) {
      const gboolean now = active_ = slave_active_;
      lock.unlock();
      g_signal_emit(element_, is_active_signal_, 0, now);
      lock.lock();
    }
    announcing_ = false;
    return true;
  }

  static inline guint is_active_signal_;
  GstElement* const element_;
  GstElement *alsasrc_, *queue_, *capsfilter_;  // the bin's

  std::mutex mutex_;
  DeviceInfo device_;
  bool slave_active_ = false, active_ = false;  // as it was last read, and last announced
  bool announcing_ = false;
  // The state changes'. They only ever replace it: the end of the last watch waits for the listener, which may be in a
  // handler that waits for the state lock.
  std::shared_ptr<ControlWatch> watch_;
};

gboolean register_element(GstPlugin* plugin) noexcept {
  return gst_element_register(plugin, "capbin", GST_RANK_NONE, CapBin::Type::get());
}

}  // namespace

}  // namespace gst::capbin

#define PACKAGE "capbin"
GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, capbin, "Captures from an ALSA device",
                  gst::capbin::register_element, "0.1.0", GST_LICENSE_UNKNOWN, PACKAGE, "Unknown package origin")
