// Players as processes of their own: each is a unit that the device's service manager starts and stops.
#pragma once

#include <map>
#include <string>

#include "audio_common/clock.h"
#include "trackvault/content_store/player.h"

namespace trackvault::content_store {

class SeparateProcessPlayers final : public PlayerFactory {
 public:
  explicit SeparateProcessPlayers(const audio_common::asio::any_io_executor& executor,
                                  audio_common::Clock& clock = audio_common::system_clock())
      : clock_(clock), bus_(executor), tasks_(executor) {}

  std::unique_ptr<Player> create(const std::string& id) override;
  void remove(const std::string& id, std::chrono::milliseconds unregister_time) override;
  audio_common::Task<> wait(std::chrono::seconds at_most) override;
  audio_common::Task<> stop_all() override;

 private:
  struct Unit {
    bool is_wanted = false;
    bool is_running = false;
    // The player was removed: its process ends even when the id is in use again, whose own process must connect anew.
    bool is_outdated = false;
    bool is_being_settled = false;
    std::chrono::milliseconds unregister_time{};
  };
  void settle_soon(const std::string& id);
  audio_common::Task<> settle(std::string id);

  audio_common::Clock& clock_;
  std::map<std::string, Unit> units_;
  // One call at a time, so that a hanging bus holds one thread of the pool and no more.
  audio_common::Mutex bus_;
  audio_common::Tasks tasks_;
};

}  // namespace trackvault::content_store
