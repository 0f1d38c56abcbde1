#include "zoa-edge-api/api_clients/rpc/certificate_management/soap_messages.h"

#include "audio_common/logging.h"
#include "base/text.h"
#include "zoa-edge-api/api_clients/rpc/audio_site_client/leader_client.h"

namespace zoa_edge_api::certificate_management {

namespace {

namespace log = audio_common::log;
using Kind = CertificateError::Kind;

constexpr std::string_view target = "zoa_dezu_api::api_clients::rpc::certificate_management";
constexpr std::string_view device_namespace = "http://www.onvif.org/ver10/device/wsdl";

constexpr struct {
  std::string_view name, for_clients;
} error_texts[] = {
    {"AlreadyExists", "A certificate with the same name already exists"},
    {"InvalidCertificate", "The provided certificate is not valid"},
    {"CertificateNotFound", "No certificate was found"},
    {"OperationProhibited", "Attempted to remove certificate that was in use."},
};

std::string enveloped(std::string_view operation, std::string_view content) {
  return fmt::format(
      R"(<SOAP-ENV:Envelope xmlns:wsdl="http://schemas.xmlsoap.org/wsdl/" xmlns:xs="http://www.w3.org/2001/XMLSchema")"
      R"( xmlns:tds="{0}" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance")"
      R"( xmlns:xsd="http://www.w3.org/2001/XMLSchema" xmlns:onvif="{1}" xmlns:tt="{1}")"
      R"( xmlns:SOAP-ENV="http://www.w3.org/2003/05/soap-envelope">)"
      R"(<SOAP-ENV:Body><{2} xmlns="{0}">{3}</{2}></SOAP-ENV:Body></SOAP-ENV:Envelope>)",
      device_namespace, "http://www.onvif.org/ver10/schema", operation, content);
}

std::string certificate_elements(std::string_view alias, std::string_view pem, std::string_view before_data) {
  return fmt::format("<tt:CertificateID>{}</tt:CertificateID><tt:Certificate>{}<tt:Data>{}</tt:Data></tt:Certificate>",
                     escape_xml_text(alias), before_data, escape_xml_text(pem_to_soap_data(pem)));
}

std::string new_line(std::size_t blanks) { return '\n' + std::string(blanks, ' '); }

std::unexpected<CertificateError> error(Kind kind) { return std::unexpected(CertificateError{kind}); }
std::unexpected<CertificateError> unexpected_error(std::string message) {
  return std::unexpected(CertificateError{Kind::UnexpectedError, std::move(message)});
}

std::unexpected<CertificateError> classified(const soap::Fault& fault) {
  const std::string& code = fault.subcodes.front();
  if (code == "ter:OperationProhibited") return error(Kind::OperationProhibited);
  if (code != "ter:InvalidArgVal") return unexpected_error("Encountered unknown fault code from services API: " + code);
  if (fault.subcodes.size() < 2) return unexpected_error("Found no sub fault code from services API");
  const std::string& subcode = fault.subcodes[1];
  if (subcode == "ter:CertificateID") return error(Kind::CertificateNotFound);
  if (subcode == "ter:CertificateFormat") return error(Kind::InvalidCertificate);
  return unexpected_error("Encountered unknown fault sub code from services API: " + subcode);
}

std::unexpected<CertificateError> refusal_in(std::string_view body) {
  if (auto why = utf8_error(body)) {
    log::error(target, "Failed to parse certificate response as utf-8: {}", *why);
    return unexpected_error(std::move(*why));
  }
  const auto envelope = soap::read_envelope(body);
  if (!envelope) {
    log::error(target, "Failed to parse certificate response as struct: {}", envelope.error());
    return unexpected_error("Unable to parse certificate response: " + envelope.error());
  }
  if (envelope->body.fault) return classified(*envelope->body.fault);
  return unexpected_error("Unable to parse certificate error response. No fault section found");
}

}  // namespace

std::string CertificateError::text() const {
  if (kind == Kind::UnexpectedError) return fmt::format("UnexpectedError({})", message);
  return std::string(error_texts[std::to_underlying(kind)].name);
}

CallServiceError CertificateError::into_call_service_error() const {
  if (kind == Kind::UnexpectedError) return {ErrorKind::InternalError, message};
  return {ErrorKind::RequestPayloadInvalid, std::string(error_texts[std::to_underlying(kind)].for_clients)};
}

std::string information_request(std::string_view alias) {
  return enveloped("GetCertificateInformation",
                   fmt::format("<CertificateID>{}</CertificateID>", escape_xml_text(alias)));
}

std::string load_ca_request(std::span<const CaCertificate> certificates) {
  std::string content;
  for (const auto& [alias, pem] : certificates) {
    content += fmt::format("<CACertificate>{}</CACertificate>", certificate_elements(alias, pem, ""));
  }
  return enveloped("tds:LoadCACertificates", content);
}

std::string load_with_key_request(std::string_view alias, const ClientCertificate& client) {
  return enveloped(
      "tds:LoadCertificateWithPrivateKey",
      fmt::format("<CertificateWithPrivateKey>{}<tt:PrivateKey><tt:Data>{}</tt:Data></tt:PrivateKey></"
                  "CertificateWithPrivateKey>",
                  certificate_elements(alias, client.certificate, new_line(20)), escape_xml_text(client.key)));
}

std::string delete_request(std::string_view alias) {
  const auto content = fmt::format("{}<CertificateID>{}</CertificateID>", new_line(16), escape_xml_text(alias));
  return enveloped("tds:DeleteCertificates", content) + new_line(12);
}

std::string pem_to_soap_data(std::string_view pem) {
  constexpr std::string_view begin = "-----BEGIN CERTIFICATE-----", end = "-----END CERTIFICATE-----";
  pem = base::trimmed(pem);
  if (pem.starts_with(begin)) pem.remove_prefix(begin.size());
  if (pem.ends_with(end)) pem.remove_suffix(end.size());
  std::string data(pem);
  std::erase(data, '\n');
  return data;
}

std::string escape_xml_text(std::string_view text) {
  constexpr std::string_view special = "&<>\"'";
  constexpr std::string_view references[] = {"&amp;", "&lt;", "&gt;", "&quot;", "&#39;"};
  std::string escaped;
  for (const char& c : text) {
    const auto place = special.find(c);
    escaped += place == special.npos ? std::string_view(&c, 1) : references[place];
  }
  return escaped;
}

CertificateResult<soap::Envelope> read_answer(const Result<std::string>& answer) {
  if (!answer && answer.error().kind == ErrorKind::ProxyCgiError) return refusal_in(answer.error().message);
  if (!answer) return unexpected_error(answer.error().text());
  auto envelope = soap::read_envelope(*answer);
  if (!envelope) return unexpected_error(std::move(envelope.error()));
  if (envelope->body.fault) return classified(*envelope->body.fault);
  return std::move(*envelope);
}

}  // namespace zoa_edge_api::certificate_management
