#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "zoa-edge-api/api_clients/rpc/certificate_management/certificate_management.h"

namespace zoa_edge_api::certificate_management {
namespace {

using testing::EndsWith;
using testing::StartsWith;

TEST(SoapMessages, RequestsAreExact) {
  const std::string space = R"( xmlns="http://www.onvif.org/ver10/device/wsdl">)";
  const std::string tail = "</SOAP-ENV:Body></SOAP-ENV:Envelope>";
  EXPECT_THAT(delete_request("<a&'\">"),
              EndsWith("<SOAP-ENV:Body><tds:DeleteCertificates" + space + "\n" + std::string(16, ' ') +
                       "<CertificateID>&lt;a&amp;&#39;&quot;&gt;</CertificateID></tds:DeleteCertificates>" + tail +
                       "\n" + std::string(12, ' ')));
  const ClientCertificate client{" -----BEGIN CERTIFICATE-----\r\nab\ncd\n-----END CERTIFICATE-----\n", "k\n<"};
  EXPECT_THAT(load_with_key_request("a", client),
              EndsWith("<tds:LoadCertificateWithPrivateKey" + space +
                       "<CertificateWithPrivateKey><tt:CertificateID>a</tt:CertificateID><tt:Certificate>\n" +
                       std::string(20, ' ') +
                       "<tt:Data>\rabcd</tt:Data></tt:Certificate><tt:PrivateKey><tt:Data>k\n&lt;</tt:Data>"
                       "</tt:PrivateKey></CertificateWithPrivateKey></tds:LoadCertificateWithPrivateKey>" +
                       tail));
}

std::string fault(std::string_view code, std::string_view subcode = "") {
  const auto inner = subcode.empty() ? "" : fmt::format("<Subcode><Value>{}</Value></Subcode>", subcode);
  return fmt::format(
      "<Envelope><Body><Fault><Code><Value>v</Value><Subcode><Value>{}</Value>{}</Subcode></Code>"
      "<Reason><Text>r</Text></Reason><Detail><Text>d</Text></Detail></Fault></Body></Envelope>",
      code, inner);
}

Result<std::string> refused(std::string body) { return failure(ErrorKind::ProxyCgiError, "{}", body); }

TEST(SoapMessages, AFaultIsAFailureUnderAnyStatus) {
  const std::pair<Result<std::string>, std::string> cases[] = {
      {refused(fault("ter:InvalidArgVal", "ter:CertificateID")), "CertificateNotFound"},
      {fault("ter:InvalidArgVal", "ter:CertificateFormat"), "InvalidCertificate"},
      {fault("ter:OperationProhibited"), "OperationProhibited"},
      {refused(fault("ter:InvalidArgVal")), "UnexpectedError(Found no sub fault code from services API)"},
      {refused(fault("ter:InvalidArgVal", "x")),
       "UnexpectedError(Encountered unknown fault sub code from services API: x)"},
      {refused(fault("x")), "UnexpectedError(Encountered unknown fault code from services API: x)"},
      {refused("<Envelope><Body/></Envelope>"), "UnexpectedError(Unable to parse certificate error response. No fault"},
      {refused("<html>"), "UnexpectedError(Unable to parse certificate response: "},
      {refused("\xC3("), "UnexpectedError(invalid utf-8 sequence of 1 bytes from index 0)"},
      {failure(ErrorKind::TimeOut, "late"), "UnexpectedError(late)"},
      {"", "UnexpectedError(no element found"},
  };
  for (const auto& [answer, expected] : cases) {
    const auto envelope = read_answer(answer);
    EXPECT_THAT(envelope ? "fine" : envelope.error().text(), StartsWith(expected));
  }
}

TEST(Fingerprint, NeedsACertificate) {
  for (const char* text : {"", "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n"}) {
    const auto fingerprint = certificate_sha256_fingerprint(text);
    EXPECT_THAT(fingerprint ? *fingerprint : fingerprint.error(), StartsWith("Failed to parse certificate: "));
  }
}

}  // namespace
}  // namespace zoa_edge_api::certificate_management
