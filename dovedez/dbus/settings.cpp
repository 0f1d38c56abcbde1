#include "dovedez/dbus/settings.h"

#include "dovedez/zeva/conf.h"

namespace dovedez::dbus {

namespace {

constexpr std::uint64_t allowed_timeouts[] = {5, 30, 120, 300, 600, 1800, 3600};

}  // namespace

const char* text_of(LockRefusal refusal) {
  constexpr const char* texts[] = {"unable to read configuration", "unable to write configuration",
                                   "timeout not one of 5, 30, 120, 300, 600, 1800, 3600"};
  return texts[std::size_t(refusal)];
}

Task<LockSettings::Result> LockSettings::change(std::optional<bool> enabled, std::optional<std::uint64_t> seconds) {
  const auto turn = co_await turn_.lock();
  const auto stored = zeva::ZevaUserConf::load();
  if (!stored) co_return std::unexpected(LockRefusal::unreadable);
  if (seconds && *seconds != stored->timeout_secs && std::ranges::count(allowed_timeouts, *seconds) == 0)
    co_return std::unexpected(LockRefusal::bad_timeout);
  const zeva::DeviceLock wanted{enabled.value_or(stored->enabled),
                                std::uint32_t(seconds.value_or(stored->timeout_secs))};
  if (wanted == *stored) co_return Result();
  const bool written = co_await zeva::ZevaUserConf::store(wanted);
  co_return written ? Result() : std::unexpected(LockRefusal::unwritable);
}

Task<std::expected<void, std::string>> switch_mode(zeva_detector::DetectorHandle detector, zeva::ControlMode mode) {
  zeva_detector::PortState state = co_await detector.request();
  state.mode = mode == zeva::ControlMode::on && state.loopback ? zeva::ControlMode::loopback : mode;
  co_return co_await detector.set_enabled(state);
}

}  // namespace dovedez::dbus
