// The SIP account of a paging source on its device: each change after its checkpoint.
#pragma once

#include <optional>

#include "zoa-edge-api/records/sip_device.h"
#include "zoa-edge-api/resource_impls/paging_source/certificates.h"

namespace zoa_edge_api::paging_source {

// The account with the given settings; without one a new one, for which most must be given. Installs nothing, and so
// names no new certificate.
Result<sip::RegisteredSipAccount> changed_account(std::optional<sip::RegisteredSipAccount> account,
                                                  const SipAccountUpdateProperties& given);

// What an update has made useless on the device where the source was.
struct ReplacedCertificates {
  Aliases ca;
  std::optional<std::string> client;
};
// The account to write, with its new certificates installed on the device and entered in the row.
Task<Result<sip::RegisteredSipAccount>> prepare_sip_account(RequestContext& context, Uuid device,
                                                            const std::optional<sip::RegisteredSipAccount>& account,
                                                            const SipAccountUpdateProperties& given,
                                                            const std::optional<std::string>& name, Row& row,
                                                            ReplacedCertificates& replaced);

// How many sources have the row's account: others may have moved one to the device of another.
std::ptrdiff_t sharers_of_account(const Rows& rows, const Row& row);

// The row's account, which the device must have; none for a row without one.
Task<Result<std::optional<sip::RegisteredSipAccount>>> read_account(LeaderClient& leader, Uuid device, const Row& row);
// Over one of the same id, if there is one.
Task<Result<>> write_account(RequestContext& context, Uuid device, const sip::RegisteredSipAccount& account);
Task<Result<>> remove_account(RequestContext& context, Uuid device, const sip::RegisteredSipAccount& account);

}  // namespace zoa_edge_api::paging_source
