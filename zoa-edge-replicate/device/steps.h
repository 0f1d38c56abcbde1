// The blocking steps of one operation, one at a time, each on a named thread that reports back on the main loop.
// Belongs to the main loop. `done` is called exactly once and never from within the call that starts the step, also
// when no thread could be made; it may start the next step or destroy the owner. The destructor waits for the step.
#pragma once

#include <expected>
#include <functional>
#include <string>

#include "glib_support/worker.h"
#include "zoa-edge-replicate/device/leader_info.h"
#include "zoa-edge-replicate/device/mix_desk.h"
#include "zoa-edge-replicate/device/service_manager.h"
#include "zoa-edge-replicate/files/config_transaction.h"

namespace zoa_edge_replicate::device {

class Steps {
 public:
  template <class Result>
  using Done = std::function<void(Result)>;

  explicit Steps(ServiceManager& manager) : manager_(manager) {}

  bool busy() const { return worker_.busy() || static_cast<bool>(report_); }

  void services(ServiceAction action, Done<bool> done);
  void upgrade(Done<std::expected<void, std::string>> done);
  void sources(Sources change, Done<model::Outcome> done);
  void leader_info(LeaderInfo what, Done<model::Outcome> done);
  void ask_for_mix_desk_owner(Done<std::expected<std::string, std::string>> done);
  // The exception: false, and no `done`, when no thread could be made. The transaction is then as it was.
  [[nodiscard]] bool transaction(files::Sequence sequence, Done<bool> done);

 private:
  template <class Result>
  void run(const char* thread_name, std::function<Result()> work, Done<Result> done, Result without_thread);

  ServiceManager& manager_;
  glib_support::Source report_;
  glib_support::Worker worker_;
};

}  // namespace zoa_edge_replicate::device
