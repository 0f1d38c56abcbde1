#include "zoa-edge-api/core/service/status_reporter.h"

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "zoa-edge-api/resource_impls/resources.h"
#include "zoa-edge-api/resource_impls/site_status/site_status.h"

namespace zoa_edge_api {

namespace {

using namespace std::chrono_literals;

constexpr auto period = 1s;
constexpr auto settling = 100ms;  // one batch is announced as a dozen notifications

// What a turn's batches write. Their echo is no reason to look: it may yet be rolled back, and the turn's end is one.
constexpr std::string_view written_in_turns[] = {"zones", "sources", "externalSources", "sourceSelections",
                                                 "destinationConfigs"};

}  // namespace

void StatusReporter::look_again() {
  if (!events_.is_connected()) return;
  is_due_ = true;
  due_.notify_one();
}

void StatusReporter::site_changed(std::string_view collection) {
  if (collection == "classSettings" && !states_are_due_) return;  // the status has no volumes
  if (router_.turn_is_running() && std::ranges::count(written_in_turns, collection)) return;
  look_again();
}

void StatusReporter::link_connected() {
  published_.reset();
  publish_states_again();
}

void StatusReporter::publish_states_again() {
  states_are_due_ = true;
  look_again();
}

void StatusReporter::events_were_lost() {
  published_.reset();
  states_are_due_ = true;
}

Task<> StatusReporter::run() {
  for (;;) {
    while (!is_due_) co_await due_.wait();
    co_await clock_.sleep(settling);
    if (router_.turn_is_running()) co_await let_a_short_turn_end();
    is_due_ = false;
    auto status = publish_states_and_build();
    if (!status && router_.turn_is_running() && ResponseError(status.error()).status() == 500) {
      co_await router_.end_of_turn();
      is_due_ = false;
      status = publish_states_and_build();
    }
    publish_if_new(std::move(status));
    co_await clock_.sleep(period - settling);
  }
}

// So that the center is not told of a change half done. One that hangs doesn't keep the status back.
Task<> StatusReporter::let_a_short_turn_end() {
  co_await audio_common::race(router_.end_of_turn(), clock_.sleep(period));
}

Result<std::string> StatusReporter::publish_states_and_build() {
  const auto site = leader_.read_audio_site_data();
  if (!site) return passed_on(site);
  if (states_are_due_) {
    const auto states = active_states(*site, db_);
    if (!states) return passed_on(states);
    states_are_due_ = false;  // before a loss makes them due again
    for (const ActiveState& state : *states) events_.publish(state);
  }
  return site_status::site_status_event(*site, db_);
}

void StatusReporter::publish_if_new(Result<std::string> status) {
  const std::hash<std::string> hash;
  const std::size_t content = status ? hash(*status) : hash(basic_error_text(status.error()));
  if (std::exchange(published_, content) == content) return;
  if (!status)
    audio_common::log::error("zoa_dezu_api::mqtt", "Failed to build the site status: {}", status.error().text());
  events_.publish_site_status(std::move(status));
}

}  // namespace zoa_edge_api
