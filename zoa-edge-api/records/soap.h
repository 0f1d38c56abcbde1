// The answers of a member device's certificate service, and their reader. Plain values; free of state.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zoa_edge_api::soap {

struct Fault {
  std::string code;
  std::vector<std::string> subcodes;  // from the general to the particular; at least one
  std::string reason, detail;
};

struct Validity {
  std::string from, until;  // as the device writes them
};

struct CertificateInformation {
  std::string certificate_id, serial_num;
  Validity validity;
  std::string certificate_pem;
};

struct Body {
  std::optional<Fault> fault;
  std::optional<CertificateInformation> certificate_information;
};

struct Envelope {
  Body body;
};

// Elements count by their local names, whatever their prefixes stand for; those that no record names are skipped.
std::expected<Envelope, std::string> read_envelope(std::string_view xml);

}  // namespace zoa_edge_api::soap
