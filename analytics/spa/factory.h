// Makes an SPA factory, its handles and their SoundSense method table out of a plug-in's class, which has:
//
//   static const Description description;
//   a constructor from Host, or `static std::unique_ptr<Plugin> create(const Host&)` where set-up can fail;
//   init, enum_props, enum_events, get_params, set_params, process; and, as it needs, destroy, activate, deactivate.
//
// `process` never runs beside init, destroy, activate, deactivate or the destructor. It does run beside the others.
#pragma once

#include <array>
#include <cerrno>
#include <memory>
#include <spa/support/plugin.h>
#include <span>
#include <string_view>
#include <syslog.h>

#include "analytics/common/assertion.h"
#include "analytics/spa/gate.h"
#include "analytics/spa/soundsense.h"
#include "base/at_end.h"

namespace analytics::spa {

struct Description {
  const char *type, *text, *name, *schema;
  std::span<const spa_soundsense_event* const> events;
};

constexpr std::array<spa_dict_item, 2> factory_items(const char* description) {
  return {{{"factory.author", "Dizo"}, {"factory.description", description}}};
}

// What a host gives to a new handle. Only the interface outlives the set-up.
struct Host {
  spa_soundsense& interface;
  const spa_dict* info;  // may be null
  std::span<const spa_support> support;
};

inline void tell_event_updated(spa_soundsense& interface, std::uint32_t index) {
  if (interface.event_updated) interface.event_updated(&interface, index);
}

enum class Call {
  factory,
  get_interface,
  clear,
  init,
  destroy,
  activate,
  deactivate,
  enum_props,
  enum_events,
  get_params,
  set_params,
  process
};

// A plug-in may have a type of this shape see every call, outside the gate. The flags are null for the factory's calls,
// and for a method that was given no object.
struct Unwatched {
  struct Flags {};
  Unwatched(Flags*, Call) {}
};

template <class Plugin, class Watch = Unwatched>
class Factory {
 public:
  static constexpr spa_handle_factory record(const char* name, const spa_dict& info) {
    return {SPA_VERSION_HANDLE_FACTORY, name, &info, impl_get_size, impl_init, impl_enum_interface_info};
  }

  // The body of the exported spa_handle_factory_enum.
  static int enumerate(const spa_handle_factory& record, const spa_handle_factory** factory, std::uint32_t* index) {
    const Watch watch(nullptr, Call::factory);
    if (missing(factory, "factory", "spa_handle_factory_enum") || missing(index, "index", "spa_handle_factory_enum"))
      return -EINVAL;
    return yield_once(record, *factory, *index);
  }

  // Of a handle that is set up.
  static Plugin& plugin_of(void* object) { return *static_cast<Handle*>(object)->plugin; }

 private:
  // In the host's memory, which is aligned to 8 bytes only: hence the plug-in's state lies elsewhere.
  struct Handle {
    spa_handle handle;
    spa_soundsense interface;
    Gate gate;
    Watch::Flags flags;
    std::unique_ptr<Plugin> plugin;
  };

  static bool missing(const void* pointer, const char* check, const char* function,
                      std::source_location where = std::source_location::current()) {
    if (!pointer) print_failed(check, function, where);
    return !pointer;
  }

  template <class Item>
  static int yield_once(const Item& item, const Item*& out, std::uint32_t& index) {
    if (index != 0) return 0;
    out = &item;
    index = 1;
    return 1;
  }

  static std::size_t impl_get_size(const spa_handle_factory*, const spa_dict*) noexcept {
    const Watch watch(nullptr, Call::factory);
    return sizeof(Handle);
  }

  static int impl_enum_interface_info(const spa_handle_factory* factory, const spa_interface_info** info,
                                      std::uint32_t* index) noexcept {
    static const spa_interface_info only{Plugin::description.type};
    const Watch watch(nullptr, Call::factory);
    if (missing(factory, "factory", __func__) || missing(info, "info", __func__) || missing(index, "index", __func__))
      return -EINVAL;
    return yield_once(only, *info, *index);
  }

  static int impl_init(const spa_handle_factory* factory, spa_handle* memory, const spa_dict* info,
                       const spa_support* support, std::uint32_t n_support) noexcept {
    static_assert(alignof(Handle) <= 8);
    const Watch watch(nullptr, Call::factory);
    if (missing(factory, "factory", __func__) || missing(memory, "handle", __func__)) return -EINVAL;

    // Member by member: the last two fields of the interface are the host's.
    Handle& self = *reinterpret_cast<Handle*>(memory);
    std::construct_at(&self.gate);
    std::construct_at(&self.flags);
    std::construct_at(&self.plugin);
    self.handle = {SPA_VERSION_HANDLE, impl_get_interface, impl_clear};
    static constexpr spa_soundsense_methods table = methods();
    const Description& description = Plugin::description;
    self.interface.iface = {description.type, SPA_VERSION_SOUNDSENSE, {&table, &self}};
    self.interface.description = description.text;
    self.interface.name = description.name;
    self.interface.schema = description.schema;
    self.interface.reserved = nullptr;
    self.interface.events = description.events.data();
    self.interface.n_events = description.events.size();

    const Host host{self.interface, info, {support, support ? n_support : 0}};
    if constexpr (requires { Plugin::create(host); })
      self.plugin = Plugin::create(host);
    else
      self.plugin = std::make_unique<Plugin>(host);
    return self.plugin ? 0 : -1;
  }

  static int impl_get_interface(spa_handle* handle, const char* type, void** interface) noexcept {
    if (missing(handle, "handle", __func__) || missing(interface, "interface", __func__)) return -EINVAL;
    Handle& self = *reinterpret_cast<Handle*>(handle);
    const Watch watch(&self.flags, Call::get_interface);
    if (!type) type = "";
    if (std::string_view(type) == Plugin::description.type) {
      *interface = &self.interface;
      return 0;
    }
    if constexpr (requires { &Plugin::log_unknown_interface; })
      self.plugin->log_unknown_interface(type);
    else
      syslog(LOG_ERR, "Plugin '%s' not found", type);
    return -ENOENT;
  }

  static int impl_clear(spa_handle* handle) noexcept {
    if (missing(handle, "handle", __func__)) return -EINVAL;
    Handle& self = *reinterpret_cast<Handle*>(handle);
    const Watch watch(&self.flags, Call::clear);
    self.gate.close();  // for good
    self.plugin.reset();
    return 0;
  }

  // Result and arguments are those of the table's slot.
  template <Call call, auto member, class Result, class... Arguments>
  static Result method(void* object, Arguments... arguments) noexcept {
    auto* self = static_cast<Handle*>(object);
    const Watch watch(self ? &self->flags : nullptr, call);
    const auto run = [&] { return (*self->plugin.*member)(arguments...); };
    if constexpr (call == Call::process) {
      self->gate.pass(run);
    } else if constexpr (call == Call::init || call == Call::destroy || call == Call::activate ||
                         call == Call::deactivate) {
      self->gate.close();
      const base::AtEnd reopen([&] { self->gate.open(); });
      return run();
    } else {
      return run();
    }
  }

  static constexpr spa_soundsense_methods methods() {
    spa_soundsense_methods table{
        .version = SPA_VERSION_SOUNDSENSE_METHODS,
        .init = method<Call::init, &Plugin::init>,
        .enum_props = method<Call::enum_props, &Plugin::enum_props>,
        .enum_events = method<Call::enum_events, &Plugin::enum_events>,
        .get_params = method<Call::get_params, &Plugin::get_params>,
        .set_params = method<Call::set_params, &Plugin::set_params>,
        .process = method<Call::process, &Plugin::process>,
    };
    if constexpr (requires { &Plugin::destroy; }) table.destroy = method<Call::destroy, &Plugin::destroy>;
    if constexpr (requires { &Plugin::activate; }) table.activate = method<Call::activate, &Plugin::activate>;
    if constexpr (requires { &Plugin::deactivate; }) table.deactivate = method<Call::deactivate, &Plugin::deactivate>;
    return table;
  }
};

}  // namespace analytics::spa
