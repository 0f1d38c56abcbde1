// Follows the memory card: sets up the store's area on it when it comes, and gives the area back when it is gone.
//
// One task of the storage side runs it; the card's owner is called from there.
#pragma once

#include <deque>
#include <functional>
#include <string>

#include "audio_common/bus_call.h"
#include "audio_common/clock.h"
#include "audio_common/device_events.h"
#include "audio_common/task.h"

namespace trackvault::storage {

using audio_common::Task;

// Whether an event says that the card can be used.
bool is_card_available(const audio_common::DeviceEvent& event);

// A call about the store's area on the card: "SetupStorage", which takes one argument more, or "ReleaseStorage".
audio_common::BusCall storage_call(std::string method);

class MemoryCard {
 public:
  struct Owner {
    std::function<Task<>(std::string path)> on_present;  // also when it was there already
    std::function<void()> on_absent;
  };
  MemoryCard(const audio_common::asio::any_io_executor& executor, Owner owner, audio_common::Clock& clock);

  Task<> run();  // until cancelled

 private:
  Task<> follow_events();
  Task<> follow_states();
  Task<> set_up();
  Task<> release();
  Task<> next_state();

  Owner owner_;
  audio_common::Clock& clock_;
  std::deque<bool> states_;  // available or not, in the order in which they came; the first is being dealt with
  audio_common::Wakeup states_changed_;
};

}  // namespace trackvault::storage
