// The site's scheduler: the service, and what it does once and ends: help, upgrade, report, version.
#include <cstdio>

#include "audio_common/logging.h"
#include "audio_common/options.h"
#include "audio_common/service.h"
#include "audio_common/site_settings.h"
#include "cuecaster/engine/compute_events.h"
#include "cuecaster/engine/server_report.h"
#include "cuecaster/engine/service.h"
#include "cuecaster/engine/upgrade.h"

namespace {

constexpr const char* configuration_file = "/etc/vereviz/cuecaster/config.json";
constexpr const char* listening_socket = "/run/cuecaster/httpproxy";

http::ListenAddress passed_socket() {
  auto socket = audio_common::systemd_listener(listening_socket);
  if (!socket) audio_common::fatal(fmt::format("Could not retrieve {} from systemd", listening_socket));
  return http::Unix{socket.release()};
}

}  // namespace

int main(int argc, char** argv) {
  audio_common::init_logging({{"", audio_common::Level::info}});

  bool help = false, test = false, version = false, report = false, upgrade = false;
  std::optional<std::string> tcp, settings_file, conf_file;
  const audio_common::Option options[] = {
      {'h', "help", &help, "print help message"},
      {'t', "test", &test, "set defaults for testing on host computer"},
      {'v', "version", &version, "print version and exit"},
      {'T', "tcp", &tcp, "listen on tcp instead of default unix domain socket"},
      {'s', "settings-file", &settings_file, "the path to the zuzov-idiz settings file to use for MQTT connection"},
      {'c', "conf-file", &conf_file, "the path to the configuration file"},
      {'S', "serverreport", &report},
      {'u', "upgrade", &upgrade, "Run upgrade after firmware upgrade."},
  };
  audio_common::read_options_or_exit(argc, argv, options);

  if (help) {
    audio_common::print_usage(argv[0], "Schedules audio content within an audio site. Exposes HTTP and Websocket APIs.",
                              options);
    return 0;
  }
  if (upgrade) return audio_common::exit_status(cuecaster::engine::upgrade_configuration(configuration_file));
  if (report) {
    // Unlike fmt::print it doesn't throw when the reader has enough.
    const std::string text = cuecaster::engine::server_report(configuration_file, cuecaster::engine::agenda_file);
    std::fwrite(text.data(), 1, text.size(), stdout);
    return 0;
  }
  if (!test) {
    const auto account = audio_common::check_user_and_group("cuecaster", "cuecaster");
    if (!account) audio_common::fatal("Cowardly refusing to start: " + account.error());
  }
  if (version) {
    std::puts("cuecaster, version: R0.22.7");
    return 0;
  }

  if (test && !tcp) tcp = "0.0.0.0:8052";
  const auto ended = cuecaster::engine::run_service({
      .address = tcp ? http::ListenAddress(http::Tcp{*tcp}) : passed_socket(),
      .configuration_file = conf_file.value_or(test ? "./example/config.json" : configuration_file),
      .site_settings_file = settings_file.value_or(std::string(audio_common::SiteSettingsFile::default_path)),
  });
  return audio_common::exit_status(ended);
}
