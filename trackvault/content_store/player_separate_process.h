// Players as processes of their own: each is a unit that the device's service manager starts and stops.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "audio_common/clock.h"
#include "trackvault/content_store/player.h"

namespace trackvault::content_store {

class SeparateProcessPlayers final : public PlayerFactory {
 public:
  explicit SeparateProcessPlayers(const audio_common::asio::any_io_executor& executor,
                                  audio_common::Clock& clock = audio_common::system_clock())
      : clock_(clock), changed_(executor), tasks_(executor) {}

  std::unique_ptr<Player> create(const std::string& id) override;
  void remove(const std::string& id, std::chrono::milliseconds unregister_time) override;
  audio_common::Task<> wait(std::chrono::seconds at_most) override;
  audio_common::Task<> stop_all() override;

 private:
  struct Unit {
    bool is_wanted = false;
    bool is_running = false;
    // The player was removed: its process ends even when the id is in use again, whose own process must connect anew,
    // and its source goes, for which the audio routing service has that long.
    std::optional<std::chrono::milliseconds> unregister_time;

    bool is_settled() const { return !unregister_time && is_running == is_wanted; }
  };
  void settle_soon();
  audio_common::Task<> settle();
  audio_common::Task<bool> settle_once();

  audio_common::Clock& clock_;
  std::map<std::string, Unit> units_;
  bool is_settling_ = false;
  std::chrono::seconds pause_{};  // before the next try
  audio_common::Wakeup changed_;
  audio_common::Tasks tasks_;
};

}  // namespace trackvault::content_store
