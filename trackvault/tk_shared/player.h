// The configured players of the store, and the API's methods on one of them. Plain values.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "json/json.h"
#include "trackvault/tk_shared/scheduling.h"
#include "trackvault/tk_shared/trigger_action.h"

namespace trackvault::tk_shared {

enum class PlayerKind : std::uint8_t { GStreamerInProcessPlayer };
constexpr auto describe(json::As<PlayerKind>) { return json::names("PlayerKind", "GStreamerInProcessPlayer"); }

struct PlayerInstance {
  json::Value client_data = json::Object();
  PlayerKind kind = PlayerKind::GStreamerInProcessPlayer;

  bool operator==(const PlayerInstance&) const = default;
};
constexpr auto describe(json::As<PlayerInstance>) {
  return json::record("PlayerInstance", json::closed,
                      json::member("clientData", &PlayerInstance::client_data, json::defaulted),
                      json::member("kind", &PlayerInstance::kind, json::defaulted));
}

struct CreatePlayerInstanceParams {
  std::string id;
  PlayerInstance data;
};
constexpr auto describe(json::As<CreatePlayerInstanceParams>) {
  return json::record("CreatePlayerInstanceParams", json::closed, json::member("id", &CreatePlayerInstanceParams::id),
                      json::member("data", &CreatePlayerInstanceParams::data));
}

// Travels as [id, action, reason or null] and in no other form.
struct HandleTrigger {
  audio_common::Uuid id;
  TriggerActionKind action;
  std::optional<SchedulingReason> reason;

  bool operator==(const HandleTrigger&) const = default;
};
constexpr auto describe(json::As<HandleTrigger>) {
  return json::variant_tuple("PlayerInstanceMethod::HandleTrigger", &HandleTrigger::id, &HandleTrigger::action,
                             &HandleTrigger::reason);
}

struct PlayerInstanceMethod : std::variant<PlayerStates, HandleTrigger> {
  using variant::variant;
};
constexpr auto describe(json::As<PlayerInstanceMethod>) {
  return json::choice<PlayerInstanceMethod>("PlayerInstanceMethod", json::adjacent("method", "params"), "setStates",
                                            "handleTrigger");
}

}  // namespace trackvault::tk_shared
