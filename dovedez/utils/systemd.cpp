#include "dovedez/utils/systemd.h"

#include "audio_common/child_process.h"
#include "audio_common/datagram.h"
#include "audio_common/service.h"
#include "base/text.h"

namespace dovedez::utils {

namespace {

constexpr std::string_view log_target = "dovedez::utils";

constexpr std::string_view status_texts[] = {
    "connecting", "connected", "stopping", "uploading", "upload error, retrying", "upload error, too many retries"};
constexpr std::string_view usual_states[] = {"active", "failed", "inactive", "activating", "deactivating"};

std::optional<std::string> notify_socket;

std::string status_line(NotifyStatus status) { return fmt::format("STATUS={}", status_texts[int(status) - 1]); }

void notify(std::string_view text, std::string_view what) {
  if (!notify_socket || !audio_common::send_datagram(*notify_socket, text))
    log::warn(log_target, "could not notify systemd {}", what);
}

Task<std::string> show_active_state(const char* unit) {
  const auto executor = co_await asio::this_coro::executor;
  const auto systemctl = audio_common::ChildProcess::start(
      executor, {"/usr/bin/systemctl", "show", "--no-page", "--property", "ActiveState", unit});
  if (!systemctl) stop("failed to spawn systemctl", systemctl.error().message());
  const auto output = co_await (*systemctl)->output();
  co_return output.value_or("");
}

}  // namespace

std::optional<NotifyStatus> status_named(std::string_view text) {
  const auto* const found = std::ranges::find(status_texts, text);
  if (found == std::end(status_texts)) return std::nullopt;
  return NotifyStatus(found - status_texts + 1);
}

void take_notify_socket() { notify_socket = audio_common::take_notify_environment().socket; }

void notify_status(NotifyStatus status) { notify(status_line(status), "of state change"); }
void notify_ready() { notify("READY=1", "we are ready"); }
void notify_stopping() { notify(status_line(NotifyStatus::Stopping) + "\nSTOPPING=1", "we are stopping"); }

Task<std::expected<void, std::string>> wait_for_unit_state(Clock& clock, const char* unit, std::string_view wanted) {
  for (;;) {
    const std::string output = co_await show_active_state(unit);
    const std::size_t equals = output.find('=');
    if (equals == output.npos) co_return std::unexpected("no state in output");
    const std::string_view rest = std::string_view(output).substr(equals + 1);
    const std::string_view property = base::trimmed(std::string_view(output).substr(0, equals));
    const std::string_view state = base::trimmed(rest.substr(0, rest.find('=')));

    if (property != "ActiveState")
      log::error(log_target, "Got unexpected property {}, not 'ActiveState'", property);
    else if (state == wanted)
      co_return std::expected<void, std::string>();
    if (std::ranges::find(usual_states, state) == std::end(usual_states))
      log::warn(log_target, "Unexpected state {}, not one of active, activating, inactive, dectivating, failed", state);
    co_await clock.sleep(100ms);
  }
}

}  // namespace dovedez::utils
