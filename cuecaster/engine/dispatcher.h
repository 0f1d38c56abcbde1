// Every request that reaches the scheduler from outside becomes one ApiRequest and is carried out here, whichever way
// it came: HTTP, WebSocket or external broker.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <variant>

#include "cuecaster/engine/context.h"
#include "cuecaster/model/music_schedule.h"

namespace cuecaster::engine {

// A pointer is a JSON pointer into the configuration; the empty one names the whole of it.
struct SetConfiguration {
  std::string pointer;
  json::Value body;
};
struct MergeConfiguration {  // with a merge patch
  std::string pointer;
  json::Value body;
};
struct GetConfiguration {
  std::string pointer;
};
struct RemoveConfiguration {
  std::string pointer;
};
struct SubscribeComputeEvents {
  ComputeQuery query;
  std::uint32_t client_number;
};
struct UnsubscribeComputeEvents {
  ComputeQuery query;
  std::uint32_t client_number;
};
struct SetTimeSource {
  model::TimeSource source;
};
struct ComputeEvents {
  ComputeQuery query;
};
struct GetTimeSource {};
struct GetCapabilities {};
struct SetMusicSchedule {
  model::SetMusicScheduleRequest request;
};
struct EnableScheduleOfType {
  std::string schedule_id;
};
struct MergeOngoingState {
  std::string state_id;
  json::Value body;
};
struct GetOngoingState {
  std::string state_id;  // may be empty: all of them
};
using ApiRequest =
    std::variant<SetConfiguration, MergeConfiguration, GetConfiguration, RemoveConfiguration, SubscribeComputeEvents,
                 UnsubscribeComputeEvents, SetTimeSource, ComputeEvents, GetTimeSource, GetCapabilities,
                 SetMusicSchedule, EnableScheduleOfType, MergeOngoingState, GetOngoingState>;

using ApiResult = std::expected<json::Value, ApiError>;

// What a client's JSON-RPC request asks for.
std::expected<ApiRequest, ApiError> request_of(std::uint32_t client_number, http::JsonRpc call);

// Under the context's lock. A request that fails has changed nothing.
Task<ApiResult> dispatch(CuecasterContext& context, ApiRequest request);

}  // namespace cuecaster::engine
