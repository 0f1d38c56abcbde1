#include "zoa-edge-replicate/change_leader/change_leader.h"

#include <fmt/format.h>

#include "glib_support/log.h"

namespace zoa_edge_replicate::change_leader {

using namespace glib_support;
using model::ErrorReason;
using model::Outcome;

ChangeLeader::~ChangeLeader() {
  if (!worker_.busy()) return;
  log_warning("Thread running during shutdown");
  operation_->interrupt_start();
}

ChangeLeader::Status ChangeLeader::status() const {
  if (!operation_) return {.state = state_};
  return {state_, operation_->substate(), operation_->progress(), error_reason_, operation_->new_leader().address};
}

const device::Member* ChangeLeader::new_leader_on_trial() const {
  const bool waits_for_user = state_ == State::ReadyToCommit || state_ == State::Failed;
  return waits_for_user && operation_->is_new_leader_on_trial() ? &operation_->new_leader() : nullptr;
}

bool ChangeLeader::start(device::Member new_leader) {
  operation_.emplace(manager_, center_, std::move(new_leader));
  const bool runs = run("start", State::Ongoing, &Operation::start, [this](Outcome outcome) {
    if (!outcome) return fail(outcome.error());
    state_ = State::ReadyToCommit;
  });
  if (!runs) clear();
  return runs;
}

bool ChangeLeader::commit() {
  return run("commit", State::Committing, &Operation::commit, [this](Outcome outcome) {
    if (outcome) return clear();
    fail(outcome.error());
    log_error("Commit failed...");
  });
}

bool ChangeLeader::revert() {
  if (!operation_) operation_.emplace(manager_, center_);
  return run("revert", State::Reverting, &Operation::revert, [this](Outcome outcome) {
    if (!outcome) log_error("Some step(s) of the revert process failed, devices may be in unexpected states");
    clear();
  });
}

bool ChangeLeader::run(std::string_view name, State meanwhile, Outcome (Operation::*sequence)(),
                       std::function<void(Outcome)> done) {
  const auto work = [this, sequence] { return (*operation_.*sequence)(); };
  const auto started = worker_.start(fmt::format("cl_{}", name).c_str(), work, std::move(done));
  if (!started) {
    log_error("Could not create change leader {} thread: {}", name, started.error().message);
    fail(ErrorReason::UnknownError);
    return false;
  }
  state_ = meanwhile;
  error_reason_ = ErrorReason::None;
  return true;
}

// When the new leader has committed, a revert would leave two leaders: the commit can be repeated.
void ChangeLeader::fail(ErrorReason reason) {
  state_ = operation_->has_new_leader_committed() ? State::ReadyToCommit : State::Failed;
  error_reason_ = reason;
}

void ChangeLeader::clear() {
  state_ = State::Idle;
  operation_.reset();
}

}  // namespace zoa_edge_replicate::change_leader
