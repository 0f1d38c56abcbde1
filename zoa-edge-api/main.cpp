// The site's edge API: the service, or the upgrade of what it has stored.
#include "audio_common/logging.h"
#include "audio_common/options.h"
#include "zoa-edge-api/core/service/run_service.h"
#include "zoa-edge-api/core/service/upgrade.h"

int main(int argc, char** argv) {
  audio_common::init_logging({{"", audio_common::Level::info}});
  auto notify = audio_common::take_notify_environment();

  bool help = false, upgrade = false;
  const audio_common::Option options[] = {
      {'h', "help", &help, "print help message"},
      {'u', "upgrade", &upgrade, "Run upgrade after firmware upgrade."},
  };
  audio_common::read_options_or_exit(argc, argv, options);
  if (help) {
    audio_common::print_usage(argv[0], "Shows an audio site, and sets its volumes and paging sources.", options);
    return 0;
  }

  return audio_common::exit_status(upgrade ? zoa_edge_api::run_upgrade()
                                           : zoa_edge_api::run_service(std::move(notify)));
}
