#include "zoa-edge-api/api_clients/rpc/certificate_management/certificate_management.h"

#include <fmt/ranges.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/sha.h>

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "base/owned.h"

namespace zoa_edge_api::certificate_management {

namespace {

constexpr std::string_view target = "zoa_dezu_api::api_clients::rpc::certificate_management";

Task<CertificateResult<soap::Envelope>> send_soap_request(LeaderClient& leader, Uuid device, std::string body) {
  DeviceProxyRequest request{std::move(body), "application/soap+xml;charset=utf-8", "POST", "quirn/services", device};
  const auto answer = co_await leader.send_device_proxy_request(std::move(request));
  co_return read_answer(answer);
}

Task<CertificateResult<>> carry_out(LeaderClient& leader, Uuid device, std::string body) {
  const auto envelope = co_await send_soap_request(leader, device, std::move(body));
  if (!envelope) co_return passed_on(envelope);
  co_return CertificateResult<>();
}

// Takes the library's errors off this thread's queue, where a later call would find them.
std::string library_error() {
  const char* const reason = ERR_reason_error_string(ERR_peek_error());
  ERR_clear_error();
  return reason ? reason : "unknown error";
}

}  // namespace

Task<CertificateResult<soap::CertificateInformation>> get_certificate_information(LeaderClient& leader, Uuid device,
                                                                                  const std::string& alias) {
  std::string request = information_request(alias);
  auto envelope = co_await send_soap_request(leader, device, std::move(request));
  if (!envelope) co_return passed_on(envelope);
  if (auto& information = envelope->body.certificate_information) co_return std::move(*information);
  co_return std::unexpected(CertificateError{.message = "Missing certificate information section"});
}

Task<CertificateResult<>> load_ca_certificates(LeaderClient& leader, Uuid device,
                                               std::span<const CaCertificate> certificates) {
  if (certificates.empty()) co_return CertificateResult<>();
  std::string request = load_ca_request(certificates);
  co_return co_await carry_out(leader, device, std::move(request));
}

Task<CertificateResult<>> load_certificate_with_private_key(LeaderClient& leader, Uuid device, const std::string& alias,
                                                            const ClientCertificate& client) {
  return carry_out(leader, device, load_with_key_request(alias, client));
}

Task<CertificateResult<>> delete_certificate(LeaderClient& leader, Uuid device, const std::string& alias) {
  std::string request = delete_request(alias);
  auto deleted = co_await carry_out(leader, device, std::move(request));
  if (is_not_found(deleted)) co_return CertificateResult<>();
  co_return deleted;
}

Task<CertificateResult<>> delete_certificates(LeaderClient& leader, Uuid device, std::span<const std::string> aliases) {
  CertificateResult<> outcome;
  const auto delete_one = [&](const std::string& alias) -> Task<> {
    auto deleted = co_await delete_certificate(leader, device, alias);
    if (outcome) outcome = std::move(deleted);
  };
  std::vector<Task<>> deletions;
  for (const std::string& alias : aliases) deletions.push_back(delete_one(alias));
  co_await audio_common::together(std::move(deletions));
  co_return outcome;
}

Task<CertificateResult<>> remove_certificate_with_retry(LeaderClient& leader, audio_common::Clock& clock, Uuid device,
                                                        const std::string& alias) {
  auto deleted = co_await delete_certificate(leader, device, alias);
  if (deleted || deleted.error().kind != CertificateError::Kind::OperationProhibited) co_return deleted;
  audio_common::log::info(target, "Unable to remove certificate, retrying...");
  co_await clock.sleep(std::chrono::seconds(1));
  co_return co_await delete_certificate(leader, device, alias);
}

std::expected<std::string, std::string> certificate_sha256_fingerprint(std::string_view pem) {
  const base::Owned<BIO, BIO_free> text(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
  // Without a function of ours the library would ask a terminal for the password of a block that says it has one.
  const auto no_password = [](char*, int, int, void*) { return -1; };
  const base::Owned<X509, X509_free> certificate(text ? PEM_read_bio_X509(text.get(), nullptr, no_password, nullptr)
                                                      : nullptr);
  if (!certificate) return std::unexpected("Failed to parse certificate: " + library_error());
  std::array<unsigned char, SHA256_DIGEST_LENGTH> digest{};
  if (!X509_digest(certificate.get(), EVP_sha256(), digest.data(), nullptr)) {
    return std::unexpected("Failed calculate digest: " + library_error());
  }
  return fmt::format("{:02x}", fmt::join(digest, ""));
}

}  // namespace zoa_edge_api::certificate_management
