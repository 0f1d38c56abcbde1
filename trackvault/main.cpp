// The content store and what belongs to it, in one program: its player processes, the upgrade of its files after a
// firmware upgrade, and its part of the server report.
#include <cstdio>

#include "audio_common/logging.h"
#include "audio_common/options.h"
#include "audio_common/site_settings.h"
#include "base/text.h"
#include "trackvault/player/player_main.h"
#include "trackvault/start_up/music_directory.h"
#include "trackvault/start_up/start_up.h"
#include "trackvault/storage/subsystems/database/server_report.h"
#include "trackvault/storage/subsystems/database/upgrade.h"
#include "trackvault/tk_shared/stream.h"

namespace {

namespace database = trackvault::storage::subsystems::database;

constexpr std::string_view description =
    "Plays encoded audio with tracklists, streams and queue. Exposes HTTP and Websocket APIs. Registers with mixdesk "
    "as a source and with cuecaster as a schedulable client.";
constexpr std::string_view api_socket = "/run/trackvault/httpproxy";

struct CommandLineOptions {
  bool help = false, test = false, version = false, upgrade = false, serverreport = false;
  std::optional<std::string> player, tcp, settings_file, internal_storage_dir;
};

std::string internal_storage_dir(const CommandLineOptions& options) {
  if (options.internal_storage_dir) return *options.internal_storage_dir;
  if (!options.test) return "/etc/vereviz/trackvault/storage";
  const auto music = trackvault::start_up::music_directory();
  // In a folder of its own: the store removes what it doesn't know.
  if (music) return *music + "/trackvault";
  audio_common::fatal("could not determine user music directory. try specifying --internal-storage-dir manually");
}

http::ListenAddress listener(const CommandLineOptions& options) {
  if (options.tcp || options.test) return http::Tcp{options.tcp.value_or("0.0.0.0:8051")};
  auto passed = audio_common::systemd_listener(api_socket);
  if (!passed) audio_common::fatal(fmt::format("Could not retrieve {} from systemd", api_socket));
  return http::Unix{passed.release()};
}

}  // namespace

int main(int argc, char** argv) {
  audio_common::init_logging({{"", audio_common::Level::info}});
  trackvault::tk_shared::reveal_credentials = true;
  auto notify = audio_common::take_notify_environment();

  CommandLineOptions options;
  const audio_common::Option table[] = {
      {'p', "player", &options.player},
      {'h', "help", &options.help, "print help message"},
      {'t', "test", &options.test, "set defaults for testing on host computer"},
      {'v', "version", &options.version, "print version and exit"},
      {'T', "tcp", &options.tcp, "listen on tcp instead of default unix domain socket"},
      {'s', "settings-file", &options.settings_file,
       "the path to the zuzov-idiz settings file to use for MQTT connection"},
      {'i', "internal-storage-dir", &options.internal_storage_dir,
       "the path to a folder of sound files. used for \"internal storage\"."},
      {'u', "upgrade", &options.upgrade, "Run upgrade after firmware upgrade."},
      {'S', "serverreport", &options.serverreport},
  };
  audio_common::read_options_or_exit(argc, argv, table);

  if (options.help) {
    audio_common::print_usage(argv[0], description, table);
    return 0;
  }
  if (options.version) {
    std::puts("trackvault, version: R0.22.7");
    return 0;
  }
  if (options.upgrade) return audio_common::exit_status(database::upgrade_database());
  if (options.serverreport) {
    // Unlike fmt::print it doesn't throw when the reader has enough.
    const std::string report = database::server_report();
    std::fwrite(report.data(), 1, report.size(), stdout);
    return 0;
  }
  if (!options.test) {
    const auto account = audio_common::check_user_and_group("trackvault", "trackvault");
    if (!account) audio_common::fatal(fmt::format("Cowardly refusing to start: {}", account.error()));
  }
  if (options.player) {
    auto played = trackvault::player::run_player(*options.player, std::move(notify));
    if (!played) played.error() = base::quoted(played.error());
    return audio_common::exit_status(played);
  }
  trackvault::start_up::run_store({
      .internal_storage_dir = internal_storage_dir(options),
      .settings_file = options.settings_file.value_or(std::string(audio_common::SiteSettingsFile::default_path)),
      .listener = listener(options),
      .notify = std::move(notify),
  });
  return 0;
}
