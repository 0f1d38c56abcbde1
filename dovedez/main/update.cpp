#include "dovedez/main/update.h"

#include "dovedez/client/firmware_image.h"
#include "dovedez/main/personalities.h"
#include "dovedez/utils/firmware.h"
#include "dovedez/utils/systemd.h"

namespace dovedez::main {

namespace {

namespace loader = client::loader;
using client::ClientError;
using client::NoResponse;
using loader::LoaderLink;
using utils::NotifyStatus;
using Step = std::expected<void, int>;

constexpr int given_up = 16;  // the unit isn't started again after it
constexpr int update_attempts = 11;
constexpr auto pause_after_failure = 120s;

void log_absence() {
  log::info(log_target, "It looks like the volume controller doesn't respond. Perhaps there isn't one connected?");
}

Task<Step> wait_for_accessory(const LoaderLink& link) {
  utils::notify_status(NotifyStatus::Connecting);
  for (std::uint64_t no_answer_count = 0;; ++no_answer_count) {
    const auto reset = co_await loader::reset_accessory(link);
    if (reset) co_return Step();
    if (!reset.error().as<NoResponse>()) {
      log::error(log_target, "Unexpected error encountered when trying to reset volume controller: {}",
                 reset.error().text());
      co_await link.runtime.clock().sleep(pause_after_failure);
      co_return std::unexpected(1);
    }
    if (no_answer_count % 120 == 1) log_absence();
    co_await link.runtime.clock().sleep(5s);
  }
}

enum class Attempt : std::uint8_t { done, failed, accessory_gone };

Attempt failed(std::string_view action, const ClientError& error) {
  log::error(log_target, "Retrying in a bit. Could not {} app because {}", action, error.text());
  return Attempt::failed;
}

Attempt failed_to_flash(const ClientError& error) {
  utils::notify_status(NotifyStatus::UploadErrorRetrying);
  return failed("flash", error);
}

Task<Attempt> attempt_update(const LoaderLink& link, std::string_view image) {
  if (const auto usable = loader::check_image(image); !usable) co_return failed_to_flash(usable.error());
  const auto erased = co_await loader::erase_step(link);
  if (!erased) co_return erased.error().as<NoResponse>() ? Attempt::accessory_gone : failed("erase", erased.error());
  const auto uploaded = co_await loader::upload_firmware(link, image);
  if (!uploaded) co_return failed_to_flash(uploaded.error());
  const auto matches = co_await loader::verify_firmware(link, image);
  if (!matches) co_return failed("verify the", matches.error());
  if (*matches) co_return Attempt::done;
  log::error(log_target, "The firmware was incorrect even after a upload, wait a bit and retry");
  co_return Attempt::failed;
}

Task<Step> bring_up_to_date(const LoaderLink& link, std::string_view image) {
  const auto matches = co_await loader::verify_firmware(link, image);
  if (!matches) stop("verification of firmware should be possible", matches.error().text());
  if (*matches) co_return Step();

  utils::notify_status(NotifyStatus::Uploading);
  for (int update_attempt = 0; update_attempt < update_attempts; ++update_attempt) {
    const Attempt attempt = co_await attempt_update(link, image);
    if (attempt == Attempt::done) co_return Step();
    if (attempt == Attempt::accessory_gone) {
      log_absence();
      co_return std::unexpected(0);
    }
    co_await link.runtime.clock().sleep(pause_after_failure);
  }
  log::error(log_target, "There has been too many retries, refusing to go on until a device reboot");
  utils::notify_status(NotifyStatus::UploadErrorTooManyRetries);
  co_return std::unexpected(given_up);
}

}  // namespace

Task<std::expected<protocol::DeviceInfo, int>> prepare_application(const LoaderLink& link, const Options& options) {
  Step step = co_await wait_for_accessory(link);
  if (!step) co_return std::unexpected(step.error());

  const auto info = co_await loader::device_info(link);
  if (!info) stop("Could not identify the bootloader", info.error().text());
  if (!loader::check_hwid(*info)) {
    log::error(log_target, "Bootloader verification failed, this might not be a zeva");
    co_await link.runtime.clock().sleep(pause_after_failure);
    co_return std::unexpected(given_up);
  }

  const std::string image = utils::firmware_path_or_default(options.firmware);
  if (options.force_erase) {
    if (const auto usable = loader::check_image(image); !usable) stop("Refusing to erase app", usable.error().text());
    const auto erased = co_await loader::erase_step(link);
    if (!erased) stop("Could not erase app", erased.error().text());
  }
  if (!options.skip_verification) step = co_await bring_up_to_date(link, image);
  if (!step) co_return std::unexpected(step.error());
  co_return *info;
}

}  // namespace dovedez::main
