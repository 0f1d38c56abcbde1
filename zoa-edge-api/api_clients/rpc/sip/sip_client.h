// A member device's SIP service, through the leader's proxy: one request for each call. Free of state; on the loop's
// thread. What a call is given is read before it first waits.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "zoa-edge-api/api_clients/rpc/audio_site_client/leader_client.h"
#include "zoa-edge-api/records/sip_device.h"

namespace zoa_edge_api::sip {

Task<Result<SipConfiguration>> get_sip_configuration(LeaderClient& leader, Uuid device);
Task<Result<>> set_sip_configuration(LeaderClient& leader, Uuid device, const SipConfiguration& configuration);

// None when the device has no such account.
Task<Result<std::optional<RegisteredSipAccount>>> get_sip_account(LeaderClient& leader, Uuid device, std::string id);
// Fails unless the device answers with the account's id.
Task<Result<>> set_sip_account(LeaderClient& leader, Uuid device, const RegisteredSipAccount& account);
// One that isn't there counts as removed.
Task<Result<>> remove_sip_account(LeaderClient& leader, Uuid device, std::string id);
Task<Result<SipAccountStatus>> get_sip_account_status(LeaderClient& leader, Uuid device, std::string id);

Task<Result<std::vector<AudioCodec>>> get_audio_codecs(LeaderClient& leader, Uuid device);
Task<Result<>> set_audio_codecs(LeaderClient& leader, Uuid device, const std::vector<AudioCodec>& codecs);

bool is_not_found_error(const CallServiceError& error);

}  // namespace zoa_edge_api::sip
