#include "analytics/bridges/objects.h"

namespace analytics::bridges {

namespace {

// Takes the list and its references.
template <class T>
std::vector<Object<T>> take(GList* first) {
  const base::Owned<GList, g_list_free> list(first);
  std::vector<Object<T>> objects;
  for (const GList* item = first; item; item = item->next) objects.emplace_back(static_cast<T*>(item->data));
  return objects;
}

}  // namespace

std::vector<Object<GDBusObject>> objects_of(GDBusObjectManager* manager) {
  return take<GDBusObject>(manager ? g_dbus_object_manager_get_objects(manager) : nullptr);
}

std::vector<Object<GDBusProxy>> interfaces_of(GDBusObject* object) {
  return take<GDBusProxy>(g_dbus_object_get_interfaces(object));
}

Object<GDBusProxy> interface_of(GDBusObject* object, const char* name) {
  return Object<GDBusProxy>(G_DBUS_PROXY(g_dbus_object_get_interface(object, name)));
}

std::optional<std::string> text_property(GDBusProxy* proxy, const char* name) {
  const glib_support::Variant value(g_dbus_proxy_get_cached_property(proxy, name));
  if (!value) return {};
  const GVariantClass kind = g_variant_classify(value.get());
  if (kind != G_VARIANT_CLASS_STRING && kind != G_VARIANT_CLASS_OBJECT_PATH) return {};
  return g_variant_get_string(value.get(), nullptr);
}

}  // namespace analytics::bridges
