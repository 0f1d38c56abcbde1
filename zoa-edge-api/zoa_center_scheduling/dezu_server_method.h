// What the center may call. Plain values.
#pragma once

#include <string>
#include <variant>

#include "audio_common/uuid.h"

namespace zoa_edge_api::zoa_center_scheduling {

struct CreateCenterSchedule {
  audio_common::Uuid id;
  std::string url;  // of its document
};
constexpr auto describe(json::As<CreateCenterSchedule>) {
  return json::variant_record("DezuServerMethod::CreateCenterSchedule", json::open,
                              json::member("id", &CreateCenterSchedule::id),
                              json::member("url", &CreateCenterSchedule::url));
}

// These two take any text: one that is no UUID is acknowledged first, and then refused.
struct EnableCenterSchedule {
  std::string id;
};
constexpr auto describe(json::As<EnableCenterSchedule>) {
  return json::variant_record("DezuServerMethod::EnableCenterSchedule", json::open,
                              json::member("id", &EnableCenterSchedule::id));
}

struct DeleteCenterSchedule {
  std::string id;
};
constexpr auto describe(json::As<DeleteCenterSchedule>) {
  return json::variant_record("DezuServerMethod::DeleteCenterSchedule", json::open,
                              json::member("id", &DeleteCenterSchedule::id));
}

struct GetCenterScheduleStates {};
constexpr auto describe(json::As<GetCenterScheduleStates>) {
  return json::variant_record("DezuServerMethod::GetCenterScheduleStates", json::open);
}

struct DezuServerMethod
    : std::variant<CreateCenterSchedule, EnableCenterSchedule, DeleteCenterSchedule, GetCenterScheduleStates> {
  using variant::variant;
};
constexpr auto describe(json::As<DezuServerMethod>) {
  return json::choice<DezuServerMethod>("DezuServerMethod", json::external, "CreateCenterSchedule",
                                        "EnableCenterSchedule", "DeleteCenterSchedule", "GetCenterScheduleStates");
}

}  // namespace zoa_edge_api::zoa_center_scheduling
