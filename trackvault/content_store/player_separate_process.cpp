#include "trackvault/content_store/player_separate_process.h"

#include <algorithm>
#include <atomic>
#include <ranges>
#include <thread>
#include <vector>

#include "audio_common/bus_call.h"
#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "json/json.h"
#include "trackvault/tk_shared/player_messages.h"

namespace trackvault::content_store {

using audio_common::BusCall;
using audio_common::BusError;
using audio_common::Task;
using tk_shared::ManagerToPlayerRequest;
namespace log = audio_common::log;
using namespace std::chrono_literals;

namespace {

constexpr std::string_view log_target = "trackvault::player_separate_process";
constexpr std::size_t most_threads = 16;  // more than a device has sources

class SeparateProcessPlayer final : public Player {
 public:
  void attach(std::shared_ptr<rpc::RpcTransport> connection) override { connection_ = std::move(connection); }
  void play() override {
    send(tk_shared::PlayParams(), "Failed to start playing. {} Will retry once player (re)connects.");
  }
  void stop() override { send(tk_shared::StopParams(), "Failed to stop. {} Will retry once player (re)connects."); }
  void force_next() override {
    send(tk_shared::SkipRestOfCurrentParams(),
         "Failed to force next. {} Will re-evaluate state and apply when player (re)connects.");
  }

 private:
  void send(ManagerToPlayerRequest command, fmt::format_string<std::string> failure) {
    if (!connection_) return;
    const rpc::Sent sent = connection_->notify(command);
    if (!sent) log::warn(log_target, failure, debug_text(sent.error()));
  }

  std::shared_ptr<rpc::RpcTransport> connection_;  // the last one, which may have ended
};

std::expected<void, BusError> call_unit_warden(const std::string& player_id, const char* method) {
  const auto reply = audio_common::call_system_bus({"com.dizo.UnitWarden",
                                                    "/com/dizo/UnitWarden",
                                                    "com.dizo.UnitWarden",
                                                    method,
                                                    {"trackvault-player@" + player_id + ".service"}});
  // Nothing in the reply is of interest.
  if (!reply && reply.error().kind != BusError::Kind::reply) return std::unexpected(reply.error());
  return {};
}

void unregister_player_source(const std::string& player_id, std::chrono::milliseconds time) {
  const std::string source = json::compact(json::Value(json::Object{{"Name", player_id}}));
  const auto reply = audio_common::call_system_bus_for_text(
      {"com.dizo.MixDesk", "/com/dizo/MixDesk", "com.dizo.MixDesk.Application", "Unregister", {source}, time});
  if (!reply && reply.error().kind == BusError::Kind::connection) {
    log::warn(log_target, "Could not open connection to system dbus, player sources will remain: {}",
              reply.error().text);
    return;
  }
  if (!reply) {
    log::warn(log_target, "Failed to send dbus message to audio-system. Player sources will not be unregistered: {}",
              reply.error().text);
    return;
  }
  const auto answer = json::read<json::Value>(*reply);
  if (!answer) {
    log::warn(log_target,
              "Failed to parse response from audio-system as json. Player sources may remain active. Reply: {}, "
              "Error: {}",
              *reply, answer.error().message());
  } else if (*answer != json::Value(json::Object{{"status", "ok"}})) {
    log::warn(log_target, "audio-system returned unsuccessful status. player source may remain active. Reply: {}",
              *reply);
  }
}

// What one player's process and source need.
struct Change {
  std::string id;
  bool starts = false;
  std::optional<std::chrono::milliseconds> unregister_time;
  bool is_done = false;

  void carry_out() {
    const char* const method = starts ? "StartService" : "StopService";
    const auto called = call_unit_warden(id, method);
    is_done = called.has_value();
    if (!called) log::warn(log_target, "{} of player {} failed: {}", method, id, called.error().text);
    if (called && unregister_time) unregister_player_source(id, *unregister_time);
  }
};

}  // namespace

std::unique_ptr<Player> SeparateProcessPlayers::create(const std::string& id) {
  units_[id].is_wanted = true;
  settle_soon();
  return std::make_unique<SeparateProcessPlayer>();
}

void SeparateProcessPlayers::remove(const std::string& id, std::chrono::milliseconds unregister_time) {
  units_[id].is_wanted = false;
  units_[id].unregister_time = unregister_time;
  settle_soon();
}

void SeparateProcessPlayers::settle_soon() {
  pause_ = 1s;
  changed_.notify_all();
  if (!std::exchange(is_settling_, true)) tasks_.spawn(settle());
}

Task<> SeparateProcessPlayers::settle() {
  co_await audio_common::asio::post(audio_common::asio::use_awaitable);  // what is asked for in one step goes together
  while (!std::ranges::all_of(std::views::values(units_), &Unit::is_settled)) {
    if (co_await settle_once()) continue;
    const auto pause = std::exchange(pause_, std::min(pause_ * 2, 64s));
    co_await clock_.wait_until(clock_.steady() + pause, changed_);
  }
  is_settling_ = false;
}

// All side by side, so that no player waits for another one's unit or source. They have threads of their own: a bus
// that hangs may hold one of the pool's and no more. Cancelled, it still carries through what it began.
Task<bool> SeparateProcessPlayers::settle_once() {
  std::vector<Change> changes;
  for (auto& [id, unit] : units_) {
    if (unit.is_settled()) continue;
    changes.push_back({id, unit.is_wanted && !unit.unregister_time, std::exchange(unit.unregister_time, {})});
  }
  co_await audio_common::blocking([&changes] {
    std::atomic<std::size_t> next = 0;
    const auto call = [&] {
      for (std::size_t i = next++; i < changes.size(); i = next++) changes[i].carry_out();
    };
    std::vector<std::jthread> threads;
    while (threads.size() < std::min(changes.size(), most_threads)) threads.emplace_back(call);
  });
  for (const Change& change : changes) {
    Unit& unit = units_.at(change.id);
    if (change.is_done) unit.is_running = change.starts;
    if (!change.is_done && !unit.unregister_time) unit.unregister_time = change.unregister_time;
  }
  std::erase_if(units_, [](const auto& unit) { return !unit.second.is_wanted && unit.second.is_settled(); });
  co_return std::ranges::all_of(changes, &Change::is_done);
}

Task<> SeparateProcessPlayers::wait(std::chrono::seconds at_most) {
  co_await audio_common::race(tasks_.wait(), clock_.sleep(at_most));
}

Task<> SeparateProcessPlayers::stop_all() {
  co_await tasks_.stop();
  for (auto& [id, unit] : units_) {
    unit.is_wanted = false;
    unit.is_running = true;  // also where nobody confirmed its start
  }
  co_await settle_once();
}

}  // namespace trackvault::content_store
