#include "zoa-edge-api/resource_impls/paging_source/certificates.h"

#include "audio_common/logging.h"
#include "json/utf8.h"
#include "zoa-edge-api/api_clients/rpc/certificate_management/certificate_management.h"

namespace zoa_edge_api::paging_source {

namespace {

namespace store = certificate_management;

constexpr std::size_t longest_alias = 128;  // bytes
constexpr std::size_t most_ca_certificates = 10;

bool is_white_space(std::uint32_t c) {
  return (c >= 0x09 && c <= 0x0D) || c == 0x20 || c == 0x85 || c == 0xA0 || c == 0x1680 ||
         (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F || c == 0x3000;
}

// XML has no place for most of them.
bool is_control(std::uint32_t c) { return c < 0x20 || (c >= 0x7F && c < 0xA0); }

Aliases aliases_of(std::span<const CaCertificate> certificates) {
  Aliases aliases;
  for (const CaCertificate& certificate : certificates) aliases.push_back(certificate.alias);
  return aliases;
}

Task<Result<>> load(RequestContext& context, Uuid device, const std::vector<CaCertificate>& certificates) {
  if (certificates.empty()) co_return Result<>();
  const undo::UninstallCertificates checkpoint{device, aliases_of(certificates)};
  co_await save_checkpoint(context, checkpoint);
  const auto loaded = co_await store::load_ca_certificates(context.leader, device, certificates);
  if (!loaded) co_return store::converted(loaded);
  co_return Result<>();
}

}  // namespace

std::string certificate_alias(std::string_view kind, const std::optional<std::string>& name) {
  const std::string wanted =
      fmt::format("Sonvera Dezu SIP {} {} ({})", kind, text(audio_common::random_uuid()), name.value_or("anonymous"));
  std::string_view rest = std::string_view(wanted).substr(0, longest_alias);
  std::string alias;
  std::size_t kept = 0;
  while (const auto character = json::decode_utf8(rest)) {
    const bool control = is_control(character->code);
    alias += control ? " " : rest.substr(0, character->length);
    rest.remove_prefix(character->length);
    if (!control && !is_white_space(character->code)) kept = alias.size();
  }
  alias.resize(kept);
  return alias;
}

Task<Result<Aliases>> install_ca_certificates(RequestContext& context, Uuid device,
                                              const std::vector<std::string>& pems,
                                              const std::optional<std::string>& name) {
  if (pems.size() > most_ca_certificates) {
    co_return failure(ErrorKind::RequestPayloadInvalid, "Exceeded CA certificate limit at {}", most_ca_certificates);
  }
  std::vector<CaCertificate> certificates;
  for (const std::string& pem : pems) certificates.push_back({certificate_alias("CA", name), pem});
  const auto loaded = co_await load(context, device, certificates);
  if (!loaded) co_return passed_on(loaded);
  co_return aliases_of(certificates);
}

Task<Result<std::string>> install_client_certificate(RequestContext& context, Uuid device,
                                                     const ClientCertificate& client,
                                                     const std::optional<std::string>& name) {
  const std::string alias = certificate_alias("Client", name);
  const undo::UninstallCertificate checkpoint{device, alias};
  co_await save_checkpoint(context, checkpoint);
  const auto loaded = co_await store::load_certificate_with_private_key(context.leader, device, alias, client);
  if (!loaded) co_return store::converted(loaded);
  co_return alias;
}

Task<Result<std::vector<CaCertificate>>> read_ca_certificates(LeaderClient& leader, Uuid device,
                                                              const Aliases& aliases) {
  std::vector<CaCertificate> certificates;
  for (const std::string& alias : aliases) {
    const auto found = co_await store::get_certificate_information(leader, device, alias);
    if (store::is_not_found(found)) {
      co_return internal_error("The CA certificate {} cannot be found on old device.", alias);
    }
    if (!found) co_return store::converted(found);
    certificates.push_back({alias, found->certificate_pem});
  }
  co_return certificates;
}

Task<Result<>> copy_ca_certificates(RequestContext& context, Uuid from, Uuid to, const Aliases& aliases) {
  const auto certificates = co_await read_ca_certificates(context.leader, from, aliases);
  if (!certificates) co_return passed_on(certificates);
  co_return co_await load(context, to, *certificates);
}

Task<Result<>> remove_ca_certificates(RequestContext& context, Uuid device, const Aliases& aliases,
                                      void (*missing)(std::string_view alias)) {
  undo::InstallCaCertificates checkpoint{device};
  for (const std::string& alias : aliases) {
    const auto found = co_await store::get_certificate_information(context.leader, device, alias);
    if (store::is_not_found(found)) {
      missing(alias);
      continue;
    }
    if (!found) co_return store::converted(found);
    checkpoint.certificates.push_back({alias, found->certificate_pem});
  }
  if (checkpoint.certificates.empty()) co_return Result<>();
  co_await save_checkpoint(context, checkpoint);
  const Aliases present = aliases_of(checkpoint.certificates);
  const auto deleted = co_await store::delete_certificates(context.leader, device, present);
  if (!deleted) co_return store::converted(deleted);
  co_return Result<>();
}

Task<> remove_client_certificate(RequestContext& context, Uuid device, std::string alias) {
  const auto removed = co_await store::remove_certificate_with_retry(context.leader, context.clock, device, alias);
  if (!removed)
    audio_common::log::warn(log_target, "Unable to remove certificate '{}': {}", alias, removed.error().text());
}

void remove_client_certificate_after_commit(RequestContext& context, const Uuid& device,
                                            const std::optional<std::string>& alias) {
  if (alias)
    context.after_commit([&context, device, alias] { return remove_client_certificate(context, device, *alias); });
}

}  // namespace zoa_edge_api::paging_source
