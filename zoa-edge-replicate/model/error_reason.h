// Why an operation failed, as GET /status names it; the same values are the kinds of the HTTP error bodies.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace zoa_edge_replicate::model {

enum class ErrorReason : std::uint32_t {
  None,
  InvalidJSON,
  InvalidMultipart,
  NotLeaderDevice,
  InvalidStateTransaction,
  MixDeskHasOtherOwner,  // a kind of error body only, without a name on the wire
  RevertLocalDevice,
  StopLocalServices,
  StartLocalServices,
  BackupLocalDevice,
  BackupLocalConfigs,
  InvalidHost,
  Unauthorized,
  TLSFailure,
  NotFound,
  MQTTPublish,
  MQTTInvalidParams,
  MQTTBrokerOffline,
  MQTTError,
  DemoteToFollower,
  UnregisterSource,
  RegisterSource,
  CouldNotRemoveConfigFiles,
  UnknownError,
  InvalidBackup,
};

using Outcome = std::expected<void, ErrorReason>;

inline Outcome outcome_of(bool succeeded, ErrorReason otherwise) {
  if (succeeded) return {};
  return std::unexpected(otherwise);
}

// The body of a refusal: {"error": {"code", "message"}}.
std::string error_str(ErrorReason kind, const std::string& message);

}  // namespace zoa_edge_replicate::model
