#include "dovedez/report/report.h"

#include "base/files.h"

namespace dovedez::report {

namespace {

constexpr const char* report_file = "/run/dovedez/client-report.txt";

std::string firmware_lines(const std::optional<protocol::FirmwareInfo>& firmware) {
  if (!firmware) return "version: N/A\n";
  return fmt::format("version={}\nhwid={}\ncrc={:#010x}\n", firmware->version, firmware->hwid, firmware->crc);
}

}  // namespace

std::string report_text(const protocol::DeviceInfo& loader, const protocol::DeviceInfo& app,
                        const client::CommunicationStatistics& statistics) {
  return fmt::format(
      "[dovedez-client.loader_info]\n{}{}\n"
      "[dovedez-client.app_info]\n{}\n"
      "[dovedez-client.statistics]\nmessages_sent={}\nerrors={}\nno_responses={}\n\n",
      loader.identity_lines(), firmware_lines(loader.firmware), firmware_lines(app.firmware), statistics.messages_sent,
      statistics.errors, statistics.no_responses);
}

Task<> report_task(Clock& clock, protocol::DeviceInfo loader, protocol::DeviceInfo app, client::ClientHandle client) {
  for (;;) {
    const auto statistics = co_await client.get_statistics();
    // /run is in memory: nothing here waits for a disk.
    if (const auto written = base::replace_file(report_file, report_text(loader, app, statistics)); !written)
      log::error("dovedez::report", "Could not write {}: {}", report_file, written.error().message());
    co_await clock.sleep(120s);
  }
}

}  // namespace dovedez::report
