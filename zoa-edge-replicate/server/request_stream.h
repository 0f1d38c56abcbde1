// A connection as the HTTP library takes it over when its request has begun to arrive.
#pragma once

#include <gio/gio.h>
#include <string>

#include "glib_support/handles.h"

namespace zoa_edge_replicate::server {

// Reading gives `begin` first, then what the connection brings. Never blocks.
glib_support::Object<GIOStream> make_request_stream(GSocket* connection, std::string begin);

}  // namespace zoa_edge_replicate::server
