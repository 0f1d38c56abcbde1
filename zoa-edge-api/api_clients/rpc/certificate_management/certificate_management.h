// A member device's certificate store, through the leader's proxy. Free of state; on the loop's thread. What a call is
// given by reference must last until it has ended. A certificate's id is the alias under which it was installed.
#pragma once

#include <span>
#include <string>

#include "audio_common/clock.h"
#include "zoa-edge-api/api_clients/rpc/audio_site_client/leader_client.h"
#include "zoa-edge-api/api_clients/rpc/certificate_management/soap_messages.h"

namespace zoa_edge_api::certificate_management {

// The error that a client gets: `if (!loaded) co_return converted(loaded);`
template <class T>
std::unexpected<CallServiceError> converted(const CertificateResult<T>& failed) {
  return std::unexpected(failed.error().into_call_service_error());
}
template <class T>
bool is_not_found(const CertificateResult<T>& result) {
  return !result && result.error().kind == CertificateError::Kind::CertificateNotFound;
}

Task<CertificateResult<soap::CertificateInformation>> get_certificate_information(LeaderClient& leader, Uuid device,
                                                                                  const std::string& alias);

// No request for an empty list.
Task<CertificateResult<>> load_ca_certificates(LeaderClient& leader, Uuid device,
                                               std::span<const CaCertificate> certificates);
Task<CertificateResult<>> load_certificate_with_private_key(LeaderClient& leader, Uuid device, const std::string& alias,
                                                            const ClientCertificate& client);

// One that isn't there counts as deleted.
Task<CertificateResult<>> delete_certificate(LeaderClient& leader, Uuid device, const std::string& alias);
// All at once; gives the failure that came first.
Task<CertificateResult<>> delete_certificates(LeaderClient& leader, Uuid device, std::span<const std::string> aliases);
// A device lets go of an account's certificate a moment after the account: one in use is tried again a second later.
Task<CertificateResult<>> remove_certificate_with_retry(LeaderClient& leader, audio_common::Clock& clock, Uuid device,
                                                        const std::string& alias);

// Of the text's first certificate: 64 lower-case hexadecimal digits.
std::expected<std::string, std::string> certificate_sha256_fingerprint(std::string_view pem);

}  // namespace zoa_edge_api::certificate_management
