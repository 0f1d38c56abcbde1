#include "cuecaster/engine/errors.h"

#include <fmt/format.h>

namespace cuecaster::engine {

using audio_common::ApiErrorKind;

ApiError no_ongoing_interval_error() {
  return {ApiErrorKind::InvalidState,
          "NoOngoingInterval",
          "Can't change the current source when there's no ongoing interval. ",
          {}};
}

ApiError too_many_subscriptions_error() {
  return {ApiErrorKind::InvalidState,
          "TooManySubscriptions",
          "All subscriptions together have too many events. Unsubscribe from others first.",
          {}};
}

ApiError failed_to_determine_unique_apply_to_instance_error(std::string_view schedule_id) {
  return {ApiErrorKind::InvalidState,
          "FailedToDetermineUniqueApplyToInstance",
          fmt::format("The schedule {} applies to no or multiple trackvault instances.", schedule_id),
          {}};
}

}  // namespace cuecaster::engine
