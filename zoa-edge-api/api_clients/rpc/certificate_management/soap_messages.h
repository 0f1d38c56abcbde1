// What is said to a member device's certificate service, and what its answers mean. Free of state.
#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <string_view>

#include "zoa-edge-api/records/errors.h"
#include "zoa-edge-api/records/rollback.h"
#include "zoa-edge-api/records/soap.h"

namespace zoa_edge_api::certificate_management {

struct CertificateError {
  enum class Kind : std::uint8_t {
    AlreadyExists,
    InvalidCertificate,
    CertificateNotFound,
    OperationProhibited,  // it is in use
    UnexpectedError,
  };
  Kind kind = Kind::UnexpectedError;
  std::string message;  // of an UnexpectedError

  std::string text() const;
  CallServiceError into_call_service_error() const;
};

template <class T = void>
using CertificateResult = std::expected<T, CertificateError>;

// Devices are particular about these texts, down to their blanks.
std::string information_request(std::string_view alias);
std::string load_ca_request(std::span<const CaCertificate> certificates);
std::string load_with_key_request(std::string_view alias, const ClientCertificate& client);
std::string delete_request(std::string_view alias);

std::string pem_to_soap_data(std::string_view pem);
std::string escape_xml_text(std::string_view text);

// Of what the leader's proxy gave. A fault is a failure under any status.
CertificateResult<soap::Envelope> read_answer(const Result<std::string>& answer);

}  // namespace zoa_edge_api::certificate_management
