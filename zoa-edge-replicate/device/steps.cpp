#include "zoa-edge-replicate/device/steps.h"

#include <algorithm>

#include "glib_support/log.h"
#include "zoa-edge-replicate/device/programs.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;
using model::Outcome;

namespace {

constexpr std::unexpected unknown_error(model::ErrorReason::UnknownError);
constexpr std::unexpected no_thread("Could not start a thread.");

}  // namespace

template <class Result>
void Steps::run(const char* thread_name, std::function<Result()> work, Done<Result> done, Result without_thread) {
  const auto started = worker_.start(thread_name, std::move(work), done);
  if (started) return;
  std::string words = thread_name;
  std::ranges::replace(words, '_', ' ');
  log_error("Could not start {} thread. {}", words, started.error().message);
  report_ = soon([done, without_thread] { done(without_thread); });
}

void Steps::services(ServiceAction action, Done<bool> done) {
  manager_.announce(action);
  run<bool>(
      "service_manager", [this, action] { return manager_.perform(action); }, std::move(done), false);
}

void Steps::upgrade(Done<std::expected<void, std::string>> done) {
  run<std::expected<void, std::string>>("upgrade", run_upgrade_chain, std::move(done), no_thread);
}

void Steps::sources(Sources change, Done<Outcome> done) {
  const auto work = [change] { return change_source_registrations(change); };
  run<Outcome>("change_source_registrations", work, std::move(done), unknown_error);
}

void Steps::leader_info(LeaderInfo what, Done<Outcome> done) {
  run<Outcome>(
      "notify_follower", [what] { return notify_followers(what); }, std::move(done), unknown_error);
}

void Steps::ask_for_mix_desk_owner(Done<std::expected<std::string, std::string>> done) {
  run<std::expected<std::string, std::string>>("mixdesk_owner", mix_desk_owner, std::move(done), no_thread);
}

bool Steps::transaction(files::Sequence sequence, Done<bool> done) {
  const auto work = [sequence] { return files::config_transaction_perform_sequence(sequence); };
  const auto started = worker_.start("transaction", work, std::move(done));
  if (!started) log_error("Could not start transaction thread: {}", started.error().message);
  return started.has_value();
}

}  // namespace zoa_edge_replicate::device
