#include "zoa-edge-replicate/device/service_manager.h"

#include <algorithm>
#include <optional>
#include <thread>
#include <unitwarden.h>

#include "glib_support/bus.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;
using model::ServiceManagerState;

namespace {

using Units = std::vector<std::string>;

constexpr int checks = 30;
constexpr std::chrono::seconds time_between_checks{1};

struct Plan {
  bool starts;
  Units acted_on;
  Units awaited = acted_on;
};

// A socket stops before its service, or the next request would bring that back.
Plan plan_of(ServiceAction action) {
  switch (action) {
    case ServiceAction::StartLeader:
      return {true,
              {broker_unit, "trackvault.socket", "trackvault.service", "cuecaster.socket", "cuecaster.service",
               "sitewright.socket", "sitewright.service", "sitewright-leader.socket", "zoa-edge-api.socket",
               "zoa-edge-api.service"},
              {"trackvault.socket", "trackvault.service", "cuecaster.socket", "cuecaster.service", "sitewright.socket",
               "sitewright.service", "sitewright-follower.service", "sitewright-leader.socket",
               "sitewright-leader.service", broker_unit}};
    case ServiceAction::StartFollowerOrStandalone:
      return {
          true,
          {"sitewright.socket", "sitewright.service", "cuecaster.socket", "trackvault.socket", "zoa-edge-api.socket"},
          {"sitewright.socket", "sitewright.service", "cuecaster.socket", "trackvault.socket"}};
    case ServiceAction::Stop:
    case ServiceAction::StopAll:
      break;
  }
  Units units{"trackvault.socket",           "trackvault.service",       "cuecaster.socket",
              "cuecaster.service",           "sitewright.socket",        "sitewright.service",
              "sitewright-follower.service", "sitewright-leader.socket", "sitewright-leader.service",
              "zoa-edge-api.socket",         "zoa-edge-api.service"};
  if (action == ServiceAction::StopAll) units.insert(units.begin(), broker_unit);
  return {false, units};
}

struct UnitState {
  std::string name, active_state;
};

std::optional<std::vector<UnitState>> states_of(const Units& units) {
  const auto bus = system_bus();
  if (!bus) {
    log_error("Could not establish dbus connection");
    return std::nullopt;
  }
  using std::string;
  using Row = std::tuple<string, string, string, string, string, string, ObjectPath, std::uint32_t, string, ObjectPath>;
  const Method list{"org.freedesktop.systemd1", "/org/freedesktop/systemd1", "org.freedesktop.systemd1.Manager",
                    "ListUnitsByNames"};
  const auto rows = call<std::vector<Row>>(bus->get(), list, units);
  if (!rows) {
    log_error("Failed to list units: {}", rows.error().message);
    return std::nullopt;
  }
  std::vector<UnitState> states;
  for (const Row& row : *rows) states.push_back({std::get<0>(row), std::get<3>(row)});
  return states;
}

bool act(const Plan& plan) {
  return std::ranges::all_of(plan.acted_on, [&](const std::string& unit) {
    ErrorOut error;
    if ((plan.starts ? unitwarden_start_service : unitwarden_stop_service)(unit.c_str(), error)) return true;
    log_error("Failed to {} service: {}, error: {}", plan.starts ? "start" : "stop", unit, error.message());
    return false;
  });
}

bool await(const Plan& plan) {
  const auto has_followed = [&](const UnitState& unit) {
    if (plan.starts) return unit.active_state == "active";
    return unit.active_state == "inactive" || unit.active_state == "failed";
  };
  for (int check = 0; check < checks; ++check) {
    const auto states = states_of(plan.awaited);
    if (states && std::ranges::all_of(*states, has_followed)) return true;
    std::this_thread::sleep_for(time_between_checks);
  }
  log_info("Current services states:");
  for (const UnitState& unit : states_of(plan.awaited).value_or(std::vector<UnitState>())) {
    log_info("Service: {} in in state: {}", unit.name, unit.active_state);
  }
  return false;
}

}  // namespace

ServiceAction appropriate_start() {
  return files::is_leader() ? ServiceAction::StartLeader : ServiceAction::StartFollowerOrStandalone;
}

void ServiceManager::announce(ServiceAction action) {
  failed_ = false;
  state_ = plan_of(action).starts ? ServiceManagerState::Starting : ServiceManagerState::Stopping;
}

bool ServiceManager::perform(ServiceAction action) {
  const std::lock_guard lock(turn_);
  announce(action);
  const Plan plan = plan_of(action);
  const bool succeeded = act(plan) && await(plan);
  if (succeeded) state_ = plan.starts ? ServiceManagerState::Running : ServiceManagerState::Stopped;
  failed_ = !succeeded;
  return succeeded;
}

}  // namespace zoa_edge_replicate::device
