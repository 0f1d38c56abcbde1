// GLib's things as values that let go of them by themselves.
#pragma once

#include <glib-object.h>

#include "base/owned.h"

namespace glib_support {

// One reference.
template <class T>
using Object = base::Owned<T, g_object_unref>;

// A further reference to an object that somebody else holds.
template <class T>
Object<T> share(T* object) {
  return Object<T>(object ? static_cast<T*>(g_object_ref(object)) : nullptr);
}

using Text = base::Owned<char, g_free>;
using Texts = base::Owned<char*, g_strfreev>;
using Bytes = base::Owned<GBytes, g_bytes_unref>;
using DateTime = base::Owned<GDateTime, g_date_time_unref>;
using HashTable = base::Owned<GHashTable, g_hash_table_unref>;
using MainLoop = base::Owned<GMainLoop, g_main_loop_unref>;
using PtrArray = base::Owned<GPtrArray, g_ptr_array_unref>;
using Variant = base::Owned<GVariant, g_variant_unref>;

// Takes a new, floating value; or a further reference to one that somebody else holds.
inline Variant share(GVariant* value) { return Variant(value ? g_variant_ref_sink(value) : nullptr); }

}  // namespace glib_support
