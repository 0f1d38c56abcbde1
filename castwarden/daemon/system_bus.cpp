#include "castwarden/daemon/system_bus.h"

#include "glib_support/log.h"
#include "sd_bus_support/long_names.h"
#include "sd_bus_support/system_bus.h"

namespace castwarden {

using glib_support::log_error;

// One round of sd-event is one round of GLib. GLib may leave a step out, so each asks where the round stands.
struct SystemBus::LoopSource : GSource {
  SystemBus* owner;

  static sd_event* loop_of(GSource* source) { return static_cast<LoopSource*>(source)->owner->loop_.get(); }

  static gboolean prepare(GSource* source, int*) noexcept {
    if (sd_event_get_state(loop_of(source)) == SD_EVENT_ARMED) sd_event_wait(loop_of(source), 0);
    if (sd_event_get_state(loop_of(source)) == SD_EVENT_INITIAL) sd_event_prepare(loop_of(source));
    return sd_event_get_state(loop_of(source)) == SD_EVENT_PENDING;
  }
  static gboolean check(GSource* source) noexcept { return sd_event_wait(loop_of(source), 0) > 0; }
  static gboolean dispatch(GSource* source, GSourceFunc, void*) noexcept {
    SystemBus& bus = *static_cast<LoopSource*>(source)->owner;
    sd_event_dispatch(bus.loop_.get());
    if (sd_bus_is_open(bus.get()) > 0) return G_SOURCE_CONTINUE;
    bus.on_lost_();
    return G_SOURCE_REMOVE;
  }
};

std::unique_ptr<SystemBus> SystemBus::open(glib_support::Function on_lost) {
  const auto failed = [](const std::string& why) {
    log_error("{}", why);
    return nullptr;
  };
  auto bus = std::make_unique<SystemBus>();
  bus->on_lost_ = std::move(on_lost);
  if (sd_bus_support::open_system_bus(base::out(bus->bus_)) < 0) return failed("Failed to open system bus");
  if (sd_bus_support::refuse_long_names(bus->get()) < 0) return failed("Failed to filter calls");
  if (const int result = sd_bus_request_name(bus->get(), "com.dizo.CastWarden", 0); result < 0)
    return failed(fmt::format("Failed to take dbus service name: {}", result));
  if (sd_event_new(base::out(bus->loop_)) < 0) return failed("Failed to create event loop");
  if (sd_bus_attach_event(bus->get(), bus->loop_.get(), SD_EVENT_PRIORITY_NORMAL) < 0)
    return failed("Failed to attach event loop to bus");

  static GSourceFuncs steps{LoopSource::prepare, LoopSource::check, LoopSource::dispatch};
  auto* const source = static_cast<LoopSource*>(g_source_new(&steps, sizeof(LoopSource)));
  source->owner = bus.get();
  g_source_add_unix_fd(source, sd_event_get_fd(bus->loop_.get()), GIOCondition(G_IO_IN | G_IO_ERR | G_IO_HUP));
  bus->source_ = glib_support::Source(source);
  return bus;
}

}  // namespace castwarden
