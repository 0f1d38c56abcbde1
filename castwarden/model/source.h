// One source of the priority list, and the rules for each of its properties. A plain value.
#pragma once

#include <cstdint>
#include <expected>
#include <string>

#include "castwarden/model/enumerations.h"

namespace castwarden {

inline constexpr int most_sources = 13;
inline constexpr int lowest_port = 1024, highest_port = 65534;
inline constexpr std::size_t longest_id = 63, longest_address = 39;  // bytes
inline constexpr std::size_t longest_label = 32;                     // characters

// An enumeration is empty where the file had a text that names none of its values.
struct SourceConfig {
  std::optional<SourceType> type = SourceType::Multicast;
  std::string id, label, ip_address;
  int port = 0;  // 0: not set; RTCP takes the one above it
  std::optional<LatencyProfile> latency_profile = LatencyProfile::Normal;
  std::string srtp_key;  // a secret; empty without SRTP
  int prio = 0;          // from 1; 0: not set
  SourceState state = SourceState::Inactive;

  bool multicast() const { return type == SourceType::Multicast; }
  bool internal() const { return type == SourceType::Internal; }
  // In replies, events and the audit log: "SIP" for the Internal source "SIP-1".
  std::string public_id() const { return internal() ? id.substr(0, id.find('-')) : id; }
};

struct Refusal {
  // The interface's numbers. Only `Refused` has a message.
  enum Code { Failed = 0, NoSuchSource = 2, BadPath = 3, NoSuchProperty = 16, Refused = 100 };
  Code code;
  std::string message;
};

template <class T = void>
using Checked = std::expected<T, Refusal>;

inline std::unexpected<Refusal> refuse(Refusal::Code code) { return std::unexpected(Refusal{code, {}}); }
inline std::unexpected<Refusal> refuse(std::string why) {
  return std::unexpected(Refusal{Refusal::Refused, std::move(why)});
}

bool label_fits(std::string_view label);

// Whether `source` may have this value, whatever other sources there are.
Checked<> check_label(std::string_view label);
Checked<> check_ip_address(const SourceConfig& source, const std::string& address);
Checked<> check_port(const SourceConfig& source, std::int64_t port);
Checked<> check_srtp_key(std::string_view key);
Checked<> check_prio(std::int64_t prio);

// All of them. A required property that is missing is only logged, and is `Failed`.
Checked<> validate_source(const SourceConfig& source);

}  // namespace castwarden
