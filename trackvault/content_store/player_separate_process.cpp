#include "trackvault/content_store/player_separate_process.h"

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

}  // namespace

std::unique_ptr<Player> SeparateProcessPlayers::create(const std::string& id) {
  units_[id].is_wanted = true;
  settle_soon(id);
  return std::make_unique<SeparateProcessPlayer>();
}

void SeparateProcessPlayers::remove(const std::string& id, std::chrono::milliseconds unregister_time) {
  Unit& unit = units_[id];
  unit.is_wanted = false;
  unit.is_outdated = true;
  unit.unregister_time = unregister_time;
  settle_soon(id);
}

void SeparateProcessPlayers::settle_soon(const std::string& id) {
  if (!std::exchange(units_[id].is_being_settled, true)) tasks_.spawn(settle(id));
}

Task<> SeparateProcessPlayers::settle(std::string id) {
  std::chrono::seconds pause = 1s;
  Unit& unit = units_.at(id);
  while (unit.is_outdated || unit.is_running != unit.is_wanted) {
    auto turn = co_await bus_.lock();
    const bool starts = unit.is_wanted && !unit.is_outdated;
    const char* const method = starts ? "StartService" : "StopService";
    const auto called = co_await audio_common::blocking([&] { return call_unit_warden(id, method); });
    if (called) {
      unit.is_running = starts;
      if (starts) continue;
      unit.is_outdated = false;
      const auto time = unit.unregister_time;
      co_await audio_common::blocking([&] { unregister_player_source(id, time); });
      continue;
    }
    turn.unlock();
    log::warn(log_target, "{} of player {} failed: {}. Trying again in {} s.", method, id, called.error().text,
              pause.count());
    co_await clock_.sleep(pause);
    pause = std::min(pause * 2, 64s);
  }
  unit.is_being_settled = false;
  if (!unit.is_wanted) units_.erase(id);
}

Task<> SeparateProcessPlayers::wait(std::chrono::seconds at_most) {
  std::vector<Task<>> either;
  either.push_back(tasks_.wait());
  either.push_back(clock_.sleep(at_most));
  auto first = audio_common::race(std::move(either));
  co_await std::move(first);
}

Task<> SeparateProcessPlayers::stop_all() {
  co_await tasks_.stop();
  auto stop = [this] {
    for (const auto& [id, unit] : units_) {
      const auto stopped = call_unit_warden(id, "StopService");
      if (stopped) continue;
      log::warn(log_target, "StopService of player {} failed: {}", id, stopped.error().text);
      return;  // nor will it answer for the others
    }
  };
  co_await audio_common::blocking(stop);
  units_.clear();
}

}  // namespace trackvault::content_store
