// The HTTP library's Digest scheme, for servers that may send any challenge: the library's own crashes on one without a
// realm or a nonce.
#pragma once

#include <glib-object.h>

namespace zoa_edge_replicate::device {

GType sound_digest_type();

}  // namespace zoa_edge_replicate::device
