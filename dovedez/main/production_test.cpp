// The factory's subcommand: the accessory is prepared the same way each time, and then one test runs.
#include "base/text.h"
#include "dovedez/client/firmware_image.h"
#include "dovedez/client/loader.h"
#include "dovedez/main/personalities.h"
#include "dovedez/prodtest/runners.h"
#include "dovedez/sysfs_interruptor/interruptor.h"
#include "dovedez/utils/firmware.h"

namespace dovedez::main {

namespace {

namespace loader = client::loader;
using loader::LoaderLink;
using prodtest::print_error;
using prodtest::print_error_text;
using prodtest::TestOutcome;
using enum TestOutcome;

Task<TestOutcome> reset(const LoaderLink& link) {
  auto answered = co_await loader::reset_accessory(link);
  if (!answered && answered.error().as<client::NoResponse>()) {
    co_await link.runtime.clock().sleep(2s);
    answered = co_await loader::reset_accessory(link);
  }
  co_return answered ? Passed : print_error("reset", answered.error());
}

Task<TestOutcome> identify(const LoaderLink& link) {
  constexpr std::string_view step = "bootloader verification";
  const auto info = co_await loader::device_info(link);
  if (!info) co_return print_error(step, info.error());
  if (loader::check_hwid(*info)) co_return Passed;
  co_return print_error_text(step, "bootloader of the production test setup and the volume control are not in sync");
}

Task<TestOutcome> flash(const LoaderLink& link, std::string_view image, bool will_be_verified) {
  if (const auto usable = loader::check_image(image); !usable) co_return print_error("flash", usable.error());
  const auto erased = co_await loader::erase_step(link);
  if (!erased) co_return print_error("erase", erased.error());
  const auto uploaded = co_await loader::upload_firmware(link, image);
  if (!uploaded) co_return print_error("flash", uploaded.error());
  if (will_be_verified || uploaded->rows_given_up == 0) co_return Passed;
  co_return print_error_text("flash", fmt::format("{} row(s) were never acknowledged", uploaded->rows_given_up));
}

Task<TestOutcome> verify(const LoaderLink& link, std::string_view image) {
  constexpr std::string_view step = "firmware verification";
  const auto matches = co_await loader::verify_firmware(link, image);
  if (!matches) co_return print_error(step, matches.error());
  if (*matches) co_return Passed;
  co_return print_error_text(step, "firmware of the production test setup and the volume control are not in sync");
}

Task<TestOutcome> prepare(const LoaderLink& link, const Options& options) {
  const bool checks = !options.bypass_loader;
  TestOutcome outcome = co_await reset(link);
  if (outcome == Passed && checks) outcome = co_await identify(link);
  if (outcome == Failed) co_return Failed;
  const std::string image = utils::firmware_path_or_default(options.firmware);
  if (options.test_command == TestCommand::upload_app_firmware) outcome = co_await flash(link, image, checks);
  if (outcome == Passed && checks) outcome = co_await verify(link, image);
  co_return outcome;
}

std::string debug_text(std::vector<std::string> names) {
  for (std::string& name : names) name = base::quoted(name);
  return fmt::format("[{}]", fmt::join(names, ", "));
}

Task<TestOutcome> run_runner(prodtest::Accessory& accessory, const Options& options) {
  if (!options.test_command) {
    log::error(log_target, "Invalid test subcommand!");
    co_return Failed;
  }
  switch (*options.test_command) {
    case TestCommand::setled:
      log::info(log_target, "Test subcommand: setled {}", debug_text(options.leds));
      co_return co_await prodtest::setled(accessory, options.leds);
    case TestCommand::readbutton:
      log::info(log_target, "Test subcommand: readbutton {}", options.timeout);
      co_return co_await prodtest::readbutton(accessory, options.timeout);
    case TestCommand::setled_readbutton:
      log::info(log_target, "Test subcommand: setled-readbutton {} {}", options.leds.front(), options.timeout);
      co_return co_await prodtest::setledreadbutton(accessory, options.leds.front(), options.timeout);
    case TestCommand::deviceinfo:
      log::info(log_target, "Test subcommand: deviceinfo");
      co_return co_await prodtest::deviceinfo(accessory);
    case TestCommand::communication:
      log::info(log_target, "Test subcommand: communication");
      co_return co_await prodtest::communication(accessory);
    case TestCommand::upload_app_firmware:
      break;
  }
  co_return Passed;
}

Task<TestOutcome> test(Runtime& runtime, const Options& options) {
  if (!utils::serial_over_io_supported())
    co_return print_error_text("", "refusing to start on a device without support for serial over I/O");
  log::info(log_target, "Starting production testing.");
  auto serial = co_await utils::enable_prod_test_mode(runtime.clock(), options.baud_rate);
  if (!serial) co_return print_error_text("", "could not enable prod_test mode");
  flush_or_stop(*serial);
  const LoaderLink link = loader::open_link(runtime, std::move(*serial));
  const TestOutcome prepared = co_await prepare(link, options);
  if (prepared == Failed) co_return Failed;

  const auto client = co_await loader::jump_to_app(link);
  if (!client) co_return print_error("jump to application", client.error());
  co_await sysfs_interruptor::start_watcher(runtime, *client);
  auto events = co_await client->get_event_stream();
  prodtest::Accessory accessory{runtime.clock(), *client, std::move(events)};
  co_return co_await run_runner(accessory, options);
}

}  // namespace

Task<int> run_test(Runtime& runtime, const Options& options) {
  const TestOutcome outcome = co_await test(runtime, options);
  co_return outcome == Passed ? 0 : 1;
}

}  // namespace dovedez::main
