// What a client asks for, as a call that the store can carry out. The same for the HTTP route and for WebSocket
// sessions. A pure function of the request.
#pragma once

#include <expected>

#include "http/json_rpc.h"
#include "trackvault/content_store/api_call.h"

namespace trackvault::tk_webserver {

std::expected<content_store::ApiCall, audio_common::ApiError> parse_api_call(http::JsonRpc request);

}  // namespace trackvault::tk_webserver
