// A service's objects, as GDBus's object-manager client mirrors them. On the main context that the client was made on.
#pragma once

#include <gio/gio.h>
#include <optional>
#include <string>
#include <vector>

#include "glib_support/handles.h"

namespace analytics::bridges {

using glib_support::Object;

inline constexpr char sound_sense[] = "com.dizo.SoundSense";

std::vector<Object<GDBusObject>> objects_of(GDBusObjectManager* manager);  // none without a manager
std::vector<Object<GDBusProxy>> interfaces_of(GDBusObject* object);
Object<GDBusProxy> interface_of(GDBusObject* object, const char* name);  // or null

// A cached property that is a string or an object path.
std::optional<std::string> text_property(GDBusProxy* proxy, const char* name);

}  // namespace analytics::bridges
