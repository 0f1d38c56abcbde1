// Why a request of the center fails: one kind and one text. A plain value.
#pragma once

#include <cstdint>
#include <expected>
#include <string>

#include "audio_common/api_error.h"

namespace zoa_edge_api::zoa_center_scheduling {

struct CenterSchedulingError {
  enum class Kind : std::uint8_t {
    IOError,
    InternalError,
    InvalidCenterSchedule,
    CenterScheduleDownloadError,
    IdAlreadyInUse,
    MalformedUuid,
    StorageNotAvailable,
    NotEnoughStorageSpace,
    CenterContentDownloadError,
    InvalidCenterContent,
    DeletedBeforeDone,
    TransportParseError,
    RpcParseError,
    ApplicationParseError,
    TransportUnableToReply,
    ExistingIdRequired,
    BadState,
  };

  Kind kind;
  std::string message;
  bool is_unanswered = false;  // the other service was gone before it answered; it may be back soon
};
using Kind = CenterSchedulingError::Kind;

template <class T = void>
using Result = std::expected<T, CenterSchedulingError>;

inline std::unexpected<CenterSchedulingError> fail(Kind kind, std::string message) {
  return std::unexpected(CenterSchedulingError{kind, std::move(message)});
}

std::string text(const CenterSchedulingError& error);                              // for the log: BadState("...")
audio_common::GoogleJsonSuberror error_entry(const CenterSchedulingError& error);  // for the center

// What the scheduler or the store refused with. A reason that the center doesn't know becomes an internal error.
CenterSchedulingError map_peer_error(const audio_common::GoogleJsonSuberror& entry);

}  // namespace zoa_edge_api::zoa_center_scheduling
