#include "castwarden/daemon/controller.h"

#include <algorithm>

#include "castwarden/model/audit_log.h"
#include "castwarden/model/configuration_json.h"
#include "castwarden/model/paths.h"
#include "glib_support/log.h"

namespace castwarden {

using glib_support::log_error, glib_support::log_info;

namespace {

constexpr const char* not_saved = "Failed to save the configuration";

}  // namespace

bool Controller::start() {
  auto stored = read_configuration(configuration_path);
  // Before anything is taken from the routing service or told to it.
  if (!stored || !stored->validate()) return false;
  configuration_ = std::move(*stored);
  sync_from_mixdesk();
  if (configuration_.enabled && !mixdesk_.owned_by_another()) {
    if (!mixdesk_.take_ownership()) return false;
    mirror_internal_sources(configuration_);
    if (!mixdesk_.set_netrecv(configuration_)) return false;
  }
  // The file that is there serves the next start as well: a full disk is no reason to leave paging off.
  write_configuration(configuration_, configuration_path);
  events_.follow(configuration_.sources);
  return true;
}

Checked<> Controller::change_to(Configuration wanted) {
  if (!wanted.validate()) {
    log_error(not_saved);
    return refuse(Refusal::Failed);
  }
  if (const Checked<> switched = switch_to(wanted); !switched) return switched;
  if (!save(wanted)) {
    log_error(not_saved);
    take_back(wanted.enabled);
    return refuse(Refusal::Failed);
  }
  configuration_ = std::move(wanted);
  announce();
  return {};
}

Checked<> Controller::switch_to(Configuration& wanted) {
  if (wanted.enabled == configuration_.enabled) return {};
  if (wanted.enabled) {
    if (!mixdesk_.take_ownership()) return refuse("Failed to enable castwarden");
    mirror_internal_sources(wanted);
  } else if (!mixdesk_.release_ownership()) {
    return refuse("Failed to disable castwarden");
  }
  log_info("{} CastWarden", wanted.enabled ? "Enabled" : "Disabled");
  return {};
}

// Also after a push that failed: only its answer may have been lost.
void Controller::take_back(bool pushed) {
  if (configuration_.enabled && !mixdesk_.owns() && !mixdesk_.take_ownership()) return;
  if (configuration_.enabled || pushed) mixdesk_.set_netrecv(configuration_);
  if (!configuration_.enabled && mixdesk_.owns()) mixdesk_.release_ownership();
}

void Controller::sync_from_mixdesk() {
  if (mixdesk_.owned_by_another()) return;
  if (const auto ids = mixdesk_.netsend_ids()) configuration_.sync_internal_sources(*ids);
}

void Controller::mirror_internal_sources(Configuration& configuration, std::string_view created) {
  // What is set replaces every stream, so nothing is set without knowing them.
  auto ids = mixdesk_.netsend_ids();
  if (!ids) return;
  const auto is_there = [&](std::string_view id) { return std::ranges::count(*ids, id) > 0; };
  // Who came while others were set was replaced with them, and who ended then has come back. The owners don't tell
  // again.
  if (!created.empty() && !is_there(created)) ids->emplace_back(created);
  std::erase_if(ended_, [&](const std::string& id) { return !is_there(id); });
  std::erase_if(*ids, [&](const std::string& id) { return ended_.contains(id); });
  configuration.sync_internal_sources(*ids);
  mixdesk_.set_netsend(configuration, *ids);
}

bool Controller::save(const Configuration& configuration) {
  if (configuration.enabled && mixdesk_.owns() && !mixdesk_.set_netrecv(configuration)) return false;
  return write_configuration(configuration, configuration_path);
}

void Controller::announce() {
  events_.follow(configuration_.sources);
  on_changed_();
}

// The streams are as they are, saved or not.
void Controller::save_streams() {
  if (!save(configuration_)) log_error(not_saved);
  announce();
}

void Controller::on_send_stream_created(std::string_view id) {
  const auto is_in = [&](const Family& family) { return id.starts_with(family.name) && id.contains('-'); };
  if (std::ranges::any_of(families, is_in)) {
    ended_.erase(std::string(id));
  } else {  // it isn't named, and may be any that had ended
    ended_.clear();
    id = {};
  }
  if (in_force())
    mirror_internal_sources(configuration_, id);
  else
    sync_from_mixdesk();
  save_streams();
}

void Controller::on_send_stream_removed(std::string_view id) {
  ended_.emplace(id);
  if (!id.contains(sip_family.name)) return;
  configuration_.remove_sip_source(id);
  save_streams();
}

void Controller::on_source_state(std::string_view id, SourceState state) {
  SourceConfig* const source = configuration_.find_exactly(id);
  if (!source || source->state == state) return;
  audit_log_append(audit_log_path, audit_log_entry(*source, configuration_.sources.size(), state, std::time(nullptr)));
  source->state = state;
  log_info("Sending SourceState event for source {} with new state: {}", id, api_enum_to_string(state));
  events_.send(source->public_id(), state);
}

}  // namespace castwarden
