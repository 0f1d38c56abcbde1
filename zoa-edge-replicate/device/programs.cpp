#include "zoa-edge-replicate/device/programs.h"

#include <fmt/format.h>
#include <vector>

#include "glib_support/error.h"
#include "glib_support/log.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;

namespace {

struct UpgradeStep {
  const char *name, *program, *argument;
};

constexpr UpgradeStep upgrade_chain[] = {
    {"sitewright-upgrade", "/usr/lib/conf-migrate/upgrade-run.d/sitewright-upgrade", "--restore-backup"},
    {"cuecaster-upgrade", "/usr/bin/cuecaster", "-u"},
    {"trackvault-upgrade", "/usr/bin/trackvault", "-u"},
    {"zoa-edge-api-upgrade", "/usr/bin/zoa-edge-api", "-u"},
};

struct RunFailure {
  bool was_started;
  std::string message;
};

// With this process's environment, directory and output.
std::expected<void, RunFailure> run(std::vector<const char*> words) {
  words.push_back(nullptr);
  ErrorOut error;
  int wait_status = 0;
  const bool was_started = g_spawn_sync(nullptr, const_cast<char**>(words.data()), nullptr, G_SPAWN_DEFAULT, nullptr,
                                        nullptr, nullptr, nullptr, &wait_status, error);
  if (was_started && g_spawn_check_wait_status(wait_status, error)) return {};
  return std::unexpected(RunFailure{was_started, error.message()});
}

}  // namespace

std::expected<void, std::string> run_upgrade_chain() {
  for (const UpgradeStep& step : upgrade_chain) {
    if (const auto ran = run({step.program, step.argument}); !ran) {
      const auto& [was_started, message] = ran.error();
      return std::unexpected(was_started ? fmt::format("{} exited with failure: {}", step.name, message)
                                         : fmt::format("Failed to start {}: {}", step.name, message));
    }
    log_info("{} upgrade done", step.name);
  }
  return {};
}

model::Outcome demote_to_follower(const std::string& leader_address) {
  const auto ran = run({"/usr/bin/sitewright", "--demote-to-follower", leader_address.c_str()});
  if (!ran) log_error("Could not demote to follower, error: {} ", ran.error().message);
  return model::outcome_of(ran.has_value(), model::ErrorReason::DemoteToFollower);
}

}  // namespace zoa_edge_replicate::device
