#include "trackvault/storage/memory_card.h"

#include "audio_common/bus_call.h"
#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "http/retry.h"

namespace trackvault::storage {

namespace log = audio_common::log;
using namespace std::chrono_literals;
using audio_common::BusCall;

namespace {

constexpr std::string_view log_target = "tk_external_storage::platform_storage_manager";

constexpr std::size_t most_waiting_states = 16;

}  // namespace

BusCall storage_call(std::string method) {
  return {"com.dizo.Storage",
          "/com/dizo/Storage",
          "com.dizo.Storage",
          std::move(method),
          {"SD_DISK", "trackvault", "trackvault"},
          10s};
}

bool is_card_available(const audio_common::DeviceEvent& event) {
  const auto says = [&event](std::string_view key, std::string_view value) {
    const auto found = event.find(key);
    return found != event.end() && found->second == value;
  };
  return says("DiskRemoved", "No") && says("DiskAvailable", "Yes") && says("DiskStatus", "OK");
}

MemoryCard::MemoryCard(const audio_common::asio::any_io_executor& executor, Owner owner, audio_common::Clock& clock)
    : owner_(std::move(owner)), clock_(clock), states_changed_(executor) {}

Task<> MemoryCard::run() {
  std::vector<Task<>> both;
  both.push_back(follow_events());
  both.push_back(follow_states());
  co_await audio_common::race(std::move(both));
}

Task<> MemoryCard::follow_events() {
  audio_common::DeviceEvents events({"-r", "EventName=StorageStatus", "DiskID=SD_DISK"}, log_target, clock_);
  for (;;) {
    const auto event = co_await events.next();
    while (states_.size() >= most_waiting_states) co_await states_changed_.wait();
    states_.push_back(is_card_available(event));
    states_changed_.notify_all();
  }
}

Task<> MemoryCard::next_state() {
  while (states_.size() < 2) co_await states_changed_.wait();
}

Task<> MemoryCard::follow_states() {
  for (;;) {
    while (states_.empty()) co_await states_changed_.wait();
    auto following = states_.front() ? set_up() : release();
    co_await std::move(following);
    states_.pop_front();
    states_changed_.notify_all();
  }
}

// Tries again until it works or the card is another one: nobody announces a second time that it is there.
Task<> MemoryCard::set_up() {
  http::RetryLadder ladder(clock_, 64s, http::RetryLadder::AtTheTop::stay);
  BusCall call = storage_call("SetupStorage");
  call.arguments.emplace_back(false);
  co_await clock_.sleep(1s);
  for (;;) {
    auto path = co_await audio_common::blocking([&call] { return audio_common::call_system_bus_for_text(call); });
    if (path) {
      co_return co_await owner_.on_present(std::move(*path));
    }
    log::error(log_target, "could not create_area: {}. Next attempt in {} s.", path.error().text,
               ladder.next().count());
    std::vector<Task<>> either;
    either.push_back([](http::RetryLadder& ladder) -> Task<> { co_await ladder.wait(); }(ladder));
    either.push_back(next_state());
    if (co_await audio_common::race(std::move(either)) == 1) co_return;
  }
}

Task<> MemoryCard::release() {
  owner_.on_absent();
  co_await clock_.sleep(5s);
  const BusCall call = storage_call("ReleaseStorage");
  const auto released = co_await audio_common::blocking([&call] { return audio_common::call_system_bus(call); });
  if (!released) log::error(log_target, "{}", released.error().text);
}

}  // namespace trackvault::storage
