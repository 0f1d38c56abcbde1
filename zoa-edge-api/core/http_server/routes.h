// The service's HTTP face: paths and methods become operations of resources, and their results replies.
#pragma once

#include <vector>

#include "http/json_rpc.h"
#include "http/route.h"
#include "zoa-edge-api/core/api_router/api_router.h"

namespace zoa_edge_api {

// Both must outlive the server that is given the routes.
std::vector<http::Route> routes(ApiRouter& router, http::JsonRpcService& websocket);

}  // namespace zoa_edge_api
