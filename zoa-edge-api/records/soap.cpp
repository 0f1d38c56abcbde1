#include "zoa-edge-api/records/soap.h"

#include <fmt/format.h>

#include "zoa-edge-api/records/xml.h"

namespace zoa_edge_api::soap {

namespace {

using xml::Element;

constexpr std::size_t most_subcodes = 127;
constexpr std::size_t deepest = 4 + most_subcodes + 1;  // Envelope, Body, Fault and Code around them, Value inside

// Keeps the first failure, and goes on with empty elements in the place of those that it lacks.
class Reader {
 public:
  std::expected<Envelope, std::string> envelope(const Element& root) {
    const Element& body = required(root, "Body");
    Envelope envelope;
    if (const Element* const found = optional(body, "Fault")) envelope.body.fault = fault(*found);
    if (const Element* const found = optional(body, "GetCertificateInformationResponse")) {
      envelope.body.certificate_information = information(required(*found, "CertificateInformation"));
    }
    if (failure_) return std::unexpected(std::move(*failure_));
    return envelope;
  }

 private:
  Fault fault(const Element& element) {
    const Element& code = required(element, "Code");
    Fault fault{.code = text_value(code, "Value")};
    for (const Element* subcode = &required(code, "Subcode"); subcode; subcode = optional(*subcode, "Subcode")) {
      fault.subcodes.push_back(text_value(*subcode, "Value"));
    }
    fault.reason = text_value(required(element, "Reason"), "Text");
    fault.detail = text_value(required(element, "Detail"), "Text");
    return fault;
  }

  CertificateInformation information(const Element& element) {
    CertificateInformation information{text(element, "CertificateID"), text(element, "SerialNum")};
    const Element& validity = required(element, "Validity");
    information.validity = {text(validity, "From"), text(validity, "Until")};
    const Element& extension = required(required(element, "Extension"), "CertificateInformationExtension");
    information.certificate_pem = text(extension, "CertificatePEM");
    return information;
  }

  const Element* child(const Element& parent, std::string_view name) {
    const Element* found = nullptr;
    for (const Element& element : parent.children) {
      if (element.name != name) continue;
      if (found) fail(fmt::format("duplicate field `{}`", name));
      found = &element;
    }
    return found;
  }

  const Element* optional(const Element& parent, std::string_view name) {
    const Element* const found = child(parent, name);
    return found && !found->nil && !parent.nil ? found : nullptr;
  }

  const Element& required(const Element& parent, std::string_view name) {
    if (const Element* const found = child(parent, name)) return *found;
    fail(fmt::format("missing field `{}`", name));
    return nothing_;
  }

  std::string text(const Element& parent, std::string_view name) {
    const Element& element = required(parent, name);
    if (!element.children.empty()) fail(fmt::format("unexpected start tag `{}`", element.children.front().name));
    return element.text;
  }

  // A text that must not be empty.
  std::string text_value(const Element& parent, std::string_view name) {
    std::string value = text(parent, name);
    if (value.empty()) fail("missing field `$value`");
    return value;
  }

  void fail(std::string why) {
    if (!failure_) failure_ = std::move(why);
  }

  const Element nothing_{};
  std::optional<std::string> failure_;
};

}  // namespace

std::expected<Envelope, std::string> read_envelope(std::string_view xml) {
  const auto root = xml::read(xml, deepest);
  if (!root) return std::unexpected(root.error());
  return Reader().envelope(*root);
}

}  // namespace zoa_edge_api::soap
