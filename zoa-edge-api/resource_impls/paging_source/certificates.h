// The certificates of a SIP paging source on its device: each change after its checkpoint.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

using Aliases = std::vector<std::string>;

// A new one at every call; `kind` is "CA" or "Client", `name` the paging source's.
std::string certificate_alias(std::string_view kind, const std::optional<std::string>& name);

// Under new aliases, which are the result.
Task<Result<Aliases>> install_ca_certificates(RequestContext& context, Uuid device,
                                              const std::vector<std::string>& pems,
                                              const std::optional<std::string>& name);
Task<Result<std::string>> install_client_certificate(RequestContext& context, Uuid device,
                                                     const ClientCertificate& client,
                                                     const std::optional<std::string>& name);

Task<Result<std::vector<CaCertificate>>> read_ca_certificates(LeaderClient& leader, Uuid device,
                                                              const Aliases& aliases);
Task<Result<>> copy_ca_certificates(RequestContext& context, Uuid from, Uuid to, const Aliases& aliases);

// Those that the device doesn't know are skipped, and named to `missing`.
Task<Result<>> remove_ca_certificates(RequestContext& context, Uuid device, const Aliases& aliases,
                                      void (*missing)(std::string_view alias));

// Its key can't be read back, so this can't be undone: not before the commit. A failure is logged.
Task<> remove_client_certificate(RequestContext& context, Uuid device, std::string alias);
void remove_client_certificate_after_commit(RequestContext& context, const Uuid& device,
                                            const std::optional<std::string>& alias);

}  // namespace zoa_edge_api::paging_source
