// A plug-in of the audio host: it writes each host device's alarm level into the level plug-in that listens to that
// device, whenever either of them is new. Everything runs on the host's main context.
#include <list>

#include "analytics/bridges/level/connections.h"
#include "analytics/bridges/objects.h"
#include "glib_support/bus.h"
#include "glib_support/log.h"
#include "glib_support/signal_connection.h"

namespace analytics::bridges {

namespace {

using namespace glib_support;

constexpr char level_hub[] = "com.dizo.LevelHub";
constexpr char source_interface[] = "com.dizo.SoundSense.Source";
constexpr char instance_interface[] = "com.dizo.SoundSense.PluginInstance";
constexpr char level_interface[] = "com.dizo.SoundSense.Settings.Level";

int int_property(void* object, const char* name) {
  int value = -1;
  g_object_get(object, name, &value, nullptr);
  return value;
}

void on_property_set(GObject* proxy, GAsyncResult* result, void*) {
  ErrorOut error;
  if (!Variant(g_dbus_proxy_call_finish(G_DBUS_PROXY(proxy), result, error)))
    log_warning("Failed to set property on com.dizo.SoundSense.Settings.Level: {}", error.message());
}

// The host's levels of 0 to 100 are -90 to 0 dB.
void level_plugin_set_level_settings(GDBusObject* instance, int level, int channel) {
  const auto properties = interface_of(instance, "org.freedesktop.DBus.Properties");
  if (!properties)
    return log_warning("Failed to get properties interface for {}", g_dbus_object_get_object_path(instance));
  const auto set = [&](const char* name, int value) {
    g_dbus_proxy_call(properties.get(), "Set",
                      g_variant_new("(ssv)", level_interface, name, g_variant_new_int32(value)), G_DBUS_CALL_FLAGS_NONE,
                      -1, nullptr, on_property_set, nullptr);
  };
  set("AlarmLevel", static_cast<int>(std::int64_t{level} * 90 / 100 - 90));
  set("Channel", channel);
}

class LevelBridge {
 public:
  LevelBridge(GObject* host, GDBusConnection* bus) : host_(share(host)) {
    for (const auto& [name, path] : {std::pair(sound_sense, "/"), std::pair(level_hub, "/com/dizo/LevelHub")})
      g_dbus_object_manager_client_new(bus, G_DBUS_OBJECT_MANAGER_CLIENT_FLAGS_NONE, name, path, nullptr, nullptr,
                                       nullptr, nullptr, base::c_callback<&LevelBridge::on_object_manager_client_ready>,
                                       this);
    for (const auto& device : host_devices())
      signals_.push_back(connect<void(GObject*, GParamSpec*)>(
          device.get(), "notify::alarm-level",
          [this](GObject* changed, GParamSpec*) { on_alarm_level_changed(changed); }));
  }

 private:
  enum class Change { added, removed };

  std::vector<Object<GObject>> host_devices() const {
    PtrArray array;
    g_object_get(host_.get(), "devices", base::out(array).address(), nullptr);
    std::vector<Object<GObject>> devices;
    for (unsigned i = 0; array && i < array->len; ++i) devices.push_back(share(G_OBJECT(array->pdata[i])));
    return devices;
  }

  void on_object_manager_client_ready(GObject*, GAsyncResult* result) {
    ErrorOut error;
    GDBusObjectManager* manager = g_dbus_object_manager_client_new_finish(result, error);
    if (!manager) return log_warning("Failed to finish new object manager client: {}", error.message());
    const std::string_view name = g_dbus_object_manager_client_get_name(G_DBUS_OBJECT_MANAGER_CLIENT(manager));
    (name == sound_sense ? analytics_ : audio_control_).reset(manager);

    for (const Change change : {Change::added, Change::removed}) {
      signals_.push_back(connect<void(GDBusObjectManager*, GDBusObject*, GDBusProxy*)>(
          manager, change == Change::added ? "interface-added" : "interface-removed",
          [this, change](GDBusObjectManager* from, GDBusObject* object, GDBusProxy* proxy) {
            on_interface(from, object, proxy, change);
          }));
      signals_.push_back(connect<void(GDBusObjectManager*, GDBusObject*)>(
          manager, change == Change::added ? "object-added" : "object-removed",
          [this, change](GDBusObjectManager* from, GDBusObject* object) { on_object(from, object, change); }));
    }
    signals_.push_back(connect<void(GDBusObjectManager*, GParamSpec*)>(
        manager, "notify::name-owner", [this](GDBusObjectManager* from, GParamSpec*) { on_name_owner_changed(from); }));
    add_all(manager);
  }

  void on_name_owner_changed(GDBusObjectManager* manager) {
    if (Text(g_dbus_object_manager_client_get_name_owner(G_DBUS_OBJECT_MANAGER_CLIENT(manager))))
      add_all(manager);
    else if (manager == audio_control_.get())
      connections_ = {};
  }

  void add_all(GDBusObjectManager* manager) {
    for (const auto& object : objects_of(manager)) on_object(manager, object.get(), Change::added);
    // The sources have their indexes only now.
    if (manager && manager == audio_control_.get()) add_all(analytics_.get());
  }

  void on_object(GDBusObjectManager* manager, GDBusObject* object, Change change) {
    for (const auto& proxy : interfaces_of(object)) on_interface(manager, object, proxy.get(), change);
  }

  void on_interface(GDBusObjectManager* manager, GDBusObject* object, GDBusProxy* proxy, Change change) {
    const std::string_view name = g_dbus_proxy_get_interface_name(proxy);
    if (manager == audio_control_.get()) {
      if (name == "com.dizo.AudioDevice") on_device(proxy, change);
      if (name == "com.dizo.AudioInputConnection") on_connection(proxy, true, change);
      if (name == "com.dizo.AudioOutputConnection") on_connection(proxy, false, change);
    } else if (change == Change::added) {
      if (name == instance_interface || name == level_interface) on_instance_added(object);
      if (name != source_interface) return;
      if (const auto instance = level_instance_on(object)) apply_alarm_level(object, instance.get());
    }
  }

  void on_device(GDBusProxy* proxy, Change change) {
    const char* path = g_dbus_proxy_get_object_path(proxy);
    const auto id = text_property(proxy, "Id");
    if (!id)
      log_warning("Cannot {} device with path {}, it has no Id.", change == Change::added ? "add" : "remove", path);
    else if (change == Change::added)
      connections_.add_device(path, *id);
    else
      connections_.remove_device(*id);
  }

  void on_connection(GDBusProxy* proxy, bool is_input, Change change) {
    const char* path = g_dbus_proxy_get_object_path(proxy);
    const auto id = text_property(proxy, "Id"), device = text_property(proxy, "Device");
    const char* missing = !id ? "Id" : !device ? "Device" : nullptr;
    if (change == Change::added) {
      if (missing) return log_warning("Cannot add connection with path {} has no {}.", path, missing);
      connections_.add({*id, *device, is_input});
    } else {
      if (missing) return log_warning("Cannot remove connection with path {}, it has no {}.", path, missing);
      connections_.remove({*id, *device, is_input});
    }
  }

  void on_instance_added(GDBusObject* instance) {
    const auto plugin = interface_of(instance, instance_interface);
    if (!plugin || !interface_of(instance, level_interface)) return;
    const auto path = text_property(plugin.get(), "Source");
    if (!path || !g_variant_is_object_path(path->c_str()))
      return log_warning("Plugin with path {} has no Source.", g_dbus_object_get_object_path(instance));
    // A source that is still to come is dealt with when it does.
    if (const Object<GDBusObject> source{g_dbus_object_manager_get_object(analytics_.get(), path->c_str())})
      apply_alarm_level(source.get(), instance);
  }

  void apply_alarm_level(GDBusObject* source, GDBusObject* instance) {
    const char* path = g_dbus_object_get_object_path(source);
    const auto proxy = interface_of(source, source_interface);
    if (!proxy) return log_warning("Object {} does not implement com.dizo.SoundSense.Source.", path);
    const auto id = text_property(proxy.get(), "Id");
    if (!id) return log_warning("Source with path {} has no Id.", path);
    const auto index = connections_.index_of(*id);
    const auto devices = host_devices();
    const int level = index && *index < std::ssize(devices) ? int_property(devices[*index].get(), "alarm-level") : -1;
    if (level >= 0) level_plugin_set_level_settings(instance, level, *index + 1);
  }

  void on_alarm_level_changed(GObject* device) {
    const int index = int_property(device, "index");
    const auto id = connections_.source_id_at(index);
    if (!id) return;
    const auto source = find_object(source_interface, "Id", *id, source_interface);
    if (!source) return log_warning("Could not find object with source id {}.", *id);
    const auto instance = level_instance_on(source.get());
    if (!instance)
      return log_warning("Could not find object with source {}.", g_dbus_object_get_object_path(source.get()));
    level_plugin_set_level_settings(instance.get(), int_property(device, "alarm-level"), index + 1);
  }

  // A source may have instances of other kinds too.
  Object<GDBusObject> level_instance_on(GDBusObject* source) const {
    return find_object(instance_interface, "Source", g_dbus_object_get_object_path(source), level_interface);
  }

  Object<GDBusObject> find_object(const char* interface, const char* property, std::string_view wanted,
                                  const char* also_needed) const {
    for (auto& object : objects_of(analytics_.get())) {
      const auto proxy = interface_of(object.get(), interface);
      if (!proxy || !interface_of(object.get(), also_needed)) continue;
      const auto value = text_property(proxy.get(), property);
      if (!value)
        log_warning("Object with path {} has no property {}.", g_dbus_object_get_object_path(object.get()), property);
      if (value == wanted) return std::move(object);
    }
    return {};
  }

  Object<GObject> host_;
  Object<GDBusObjectManager> analytics_, audio_control_;  // null until they are ready
  Connections connections_;
  std::vector<SignalConnection> signals_;
};

}  // namespace

}  // namespace analytics::bridges

extern "C" gboolean __plugin_init(GObject* host, GError** error) noexcept {
  const auto bus = glib_support::system_bus();
  if (!bus) {
    glib_support::log_warning("Failed to get connection for system bus: {}", bus.error().message);
    g_set_error_literal(error, bus.error().domain, bus.error().code, bus.error().message.c_str());
    return FALSE;
  }
  // The host has no call that ends a plug-in.
  static auto& bridges = *new std::list<analytics::bridges::LevelBridge>;
  bridges.emplace_back(host, bus->get());
  return TRUE;
}
