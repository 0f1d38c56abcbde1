// Between a paging source's SIP options and a device's SIP configuration, in both directions. Free of state.
#pragma once

#include <string>
#include <vector>

#include "zoa-edge-api/records/errors.h"
#include "zoa-edge-api/records/paging_replies.h"
#include "zoa-edge-api/records/sip_device.h"
#include "zoa-edge-api/records/sip_payloads.h"

namespace zoa_edge_api::sip {

// Replaces the first of that name, or appends.
void set_attribute(std::vector<Attribute>& attributes, std::string_view name, std::string value);

// Sets what the options give, and leaves the rest, also of the attributes. The codecs are not in a configuration.
void sip_options_to_attributes(SipConfiguration& configuration, const SipConfigurationUpdateProperties& options);
// The same, but the device's other attributes go.
void sip_options_to_new_attributes(SipConfiguration& configuration, const SipConfigurationUpdateProperties& options);

// All but the codecs. Fails for an attribute whose value doesn't read.
Result<SipOptionsReadProperties> read_sip_options(const SipConfiguration& configuration);

}  // namespace zoa_edge_api::sip
