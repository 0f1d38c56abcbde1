#include "zoa-edge-api/zoa_center_scheduling/error.h"

#include <algorithm>

#include "audio_common/logging.h"
#include "base/text.h"

namespace zoa_edge_api::zoa_center_scheduling {

namespace {

using enum audio_common::ApiErrorKind;

struct KindRow {
  Kind kind;
  std::string_view name;
  audio_common::ApiErrorKind domain;
  bool comes_from_peers = false;
};
constexpr KindRow kinds[] = {
    {Kind::IOError, "IOError", InvalidState, true},
    {Kind::InternalError, "InternalError", InternalServerError},
    {Kind::InvalidCenterSchedule, "InvalidCenterSchedule", InvalidParameters},
    {Kind::CenterScheduleDownloadError, "CenterScheduleDownloadError", InvalidState},
    {Kind::IdAlreadyInUse, "IdAlreadyInUse", InvalidParameters, true},
    {Kind::MalformedUuid, "MalformedUuid", InvalidParameters, true},
    {Kind::StorageNotAvailable, "StorageNotAvailable", InvalidState, true},
    {Kind::NotEnoughStorageSpace, "NotEnoughStorageSpace", InvalidState, true},
    {Kind::CenterContentDownloadError, "CenterContentDownloadError", InvalidState, true},
    {Kind::InvalidCenterContent, "InvalidCenterContent", InvalidParameters, true},
    {Kind::DeletedBeforeDone, "DeletedBeforeDone", Aborted},
    {Kind::TransportParseError, "TransportParseError", InvalidParameters},
    {Kind::RpcParseError, "RpcParseError", InvalidParameters},
    {Kind::ApplicationParseError, "ApplicationParseError", InvalidParameters},
    {Kind::TransportUnableToReply, "TransportUnableToReply", InvalidParameters},
    {Kind::ExistingIdRequired, "ExistingIdRequired", InvalidParameters},
    {Kind::BadState, "BadState", InvalidState},
};
static_assert(std::size(kinds) == std::size_t(Kind::BadState) + 1);

const KindRow& row(Kind kind) { return *std::ranges::find(kinds, kind, &KindRow::kind); }

}  // namespace

std::string text(const CenterSchedulingError& error) {
  return fmt::format("{}({})", row(error.kind).name, base::quoted(error.message));
}

audio_common::GoogleJsonSuberror error_entry(const CenterSchedulingError& error) {
  const KindRow& kind = row(error.kind);
  return {.domain = kind.domain, .reason = std::string(kind.name), .message = error.message};
}

CenterSchedulingError map_peer_error(const audio_common::GoogleJsonSuberror& entry) {
  const auto* known = std::ranges::find(kinds, entry.reason, &KindRow::name);
  if (known != std::end(kinds) && known->comes_from_peers) return {known->kind, entry.message};
  audio_common::log::warn("zoa_dezu_api::protocol::layer3_api_ads_announcements_scheduling",
                          "Mapping unexpected error {} with message '{}' to internal error.", entry.reason,
                          entry.message);
  return {Kind::InternalError, entry.message};
}

}  // namespace zoa_edge_api::zoa_center_scheduling
