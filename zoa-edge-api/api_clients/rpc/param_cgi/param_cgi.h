// A member device's audio parameters, through the leader's proxy. Free of state; on the loop's thread.
// The answer to an update is not looked at: a device that lacks one of the parameters has set the others.
#pragma once

#include "zoa-edge-api/api_clients/rpc/audio_site_client/leader_client.h"

namespace zoa_edge_api::param_cgi {

Task<Result<bool>> get_echo_cancelling(LeaderClient& leader, Uuid device);  // false also where the device has none
Task<Result<bool>> get_audio_support(LeaderClient& leader, Uuid device);

Task<Result<>> enable_audio_support_full_duplex(LeaderClient& leader, Uuid device);
Task<Result<>> disable_audio_support(LeaderClient& leader, Uuid device);
// These two switch audio support with it.
Task<Result<>> enable_echo_cancelling(LeaderClient& leader, Uuid device);
Task<Result<>> disable_echo_cancelling(LeaderClient& leader, Uuid device);

}  // namespace zoa_edge_api::param_cgi
