#include "zoa-edge-replicate/device/sound_digest.h"

#include <libsoup/soup.h>

#include "glib_support/handles.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;

namespace {

gboolean update(SoupAuth* auth, SoupMessage* message, GHashTable* challenge) noexcept {
  const auto take = static_cast<SoupAuthClass*>(g_type_class_peek(SOUP_TYPE_AUTH_DIGEST))->update;
  if (auth->realm && g_hash_table_lookup(challenge, "nonce")) return take(auth, message, challenge);
  // The session keeps what it has accepted before: that loses its credentials here, but must always have a nonce.
  const HashTable blank(g_hash_table_new(g_str_hash, g_str_equal));
  g_hash_table_insert(blank.get(), const_cast<char*>("nonce"), const_cast<char*>(""));
  take(auth, message, blank.get());
  return false;
}

}  // namespace

GType sound_digest_type() {
  static const GType type = [] {
    GTypeQuery digest;
    g_type_query(SOUP_TYPE_AUTH_DIGEST, &digest);
    return g_type_register_static_simple(
        SOUP_TYPE_AUTH_DIGEST, "SoundDigest", digest.class_size,
        [](void* auth_class, void*) { static_cast<SoupAuthClass*>(auth_class)->update = update; }, digest.instance_size,
        nullptr, {});
  }();
  return type;
}

}  // namespace zoa_edge_replicate::device
