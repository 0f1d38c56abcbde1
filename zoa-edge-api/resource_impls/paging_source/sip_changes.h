// The SIP service of a paging source's device: set up, changed in place, or moved to another device. Each change comes
// after its checkpoint. The row's device is the one where the source is; its account and aliases are kept up to date.
#pragma once

#include "zoa-edge-api/resource_impls/paging_source/sip_account.h"

namespace zoa_edge_api::paging_source {

// `name` is the paging source's, for the aliases of its certificates.

// Without settings the device only begins to take calls.
Task<Result<>> set_up_sip(RequestContext& context, Uuid device, Row& row, const std::optional<std::string>& name,
                          const std::optional<CreateSip>& given);

Task<Result<>> change_sip(RequestContext& context, Uuid device, Row& row, const std::optional<std::string>& name,
                          const SipUpdateProperties& given, ReplacedCertificates& replaced);

// Configuration, account and CA certificates go along; the codecs don't, and a client certificate can't. An
// account that another source shares stays too.
Task<Result<>> move_sip(RequestContext& context, Uuid from, Uuid to, Row& row, const std::optional<std::string>& name,
                        const SipUpdateProperties& given, ReplacedCertificates& replaced, bool is_shared);

// For a source that others have moved from the former row's device: the same goes along, and a TLS account without its
// client certificate. After the commit, since it can't be undone. A failure is logged.
Task<> follow_with_sip(RequestContext& context, Row former);

}  // namespace zoa_edge_api::paging_source
