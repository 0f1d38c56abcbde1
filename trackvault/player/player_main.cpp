#include "trackvault/player/player_main.h"

#include <pthread.h>

#include "audio_common/logging.h"
#include "audio_common/sigterm.h"
#include "base/files.h"
#include "base/text.h"
#include "trackvault/player/audio_source_decoder/decoding_library.h"
#include "trackvault/player/routing_service.h"
#include "trackvault/player/sink_device.h"
#include "trackvault/player/store_connection.h"

namespace trackvault::player {

using audio_common::Task;
namespace asio = audio_common::asio;
namespace log = audio_common::log;

namespace {

constexpr const char* log_target = "trackvault::player_main";
constexpr const char* store_socket = "/run/trackvault/player-io/trackvault.sock";
constexpr const char* asound_conf = "/etc/asound.conf";
constexpr std::chrono::seconds retry_wait{1};

void name_process(const std::string& player_id) {
  const std::string name = process_name(player_id);
  if (::pthread_setname_np(::pthread_self(), name.c_str()) == 0) return;
  log::warn(log_target,
            "Could not set player process name to {}. Probably because it's occupied, try renaming players. This is "
            "no big problem but it will mess up Prelvo performance benchmarking.",
            name);
}

class Player {
 public:
  Player(const asio::any_io_executor& executor, std::string id, std::string sink_alsa_device)
      : executor_(executor), client_(executor), id_(std::move(id)), device_(std::move(sink_alsa_device)) {}

  // Connects anew whenever the link breaks.
  Task<> run() {
    for (;;) {
      const auto begin = clock_.steady();
      co_await connect_and_serve();
      co_await stop();
      // A store that hangs up at once is not to be hammered.
      co_await clock_.sleep_until(begin + retry_wait);
    }
  }
  Task<> stop() {
    if (connection_) co_await connection_->stop();
    connection_.reset();
  }

 private:
  Task<> connect_and_serve() {
    log::info(log_target, "Starting player {} using ALSA device {}. Connecting to trackvault.", id_, device_);
    auto stream = co_await audio_common::connect_unix(store_socket);
    while (!stream) {
      co_await clock_.sleep(retry_wait);
      stream = co_await audio_common::connect_unix(store_socket);
    }
    const auto pcm_config = co_await audio_common::blocking([this] { return read_sink_device(); });
    if (!pcm_config) audio_common::fatal(pcm_config.error());
    connection_ = std::make_unique<StoreConnection>(executor_, clock_, client_, *pcm_config, std::move(*stream));
    co_await connection_->serve(id_);
  }

  std::expected<alsa_direct_syscalls::PcmConfig, std::string> read_sink_device() const {
    const auto text = base::read_file(asound_conf);
    if (!text) return std::unexpected(fmt::format("{}: {}", asound_conf, text.error().message()));
    return read_pcm_config(*text, device_);
  }

  asio::any_io_executor executor_;
  audio_common::Clock& clock_ = audio_common::system_clock();
  http::Client client_;
  const std::string id_, device_;
  std::unique_ptr<StoreConnection> connection_;
};

// Its unit starts the player again, which then registers anew.
Task<> end_when_replaced(RoutingService& routing) {
  co_await routing.replaced();
  log::warn(log_target,
            "The audio routing service or the bus has restarted. Ending, to be started and registered anew.");
  std::raise(SIGTERM);
}

Task<> run_until_sigterm(std::string player_id, std::string sink_alsa_device, RoutingService& routing,
                         audio_common::NotifyEnvironment notify) {
  const auto executor = co_await asio::this_coro::executor;
  audio_common::SigtermSet sigterm(executor);
  boost::system::error_code failed;
  sigterm.add(SIGTERM, failed);
  if (failed) {
    audio_common::fatal("Failed to register SIGTERM signal handler. This is essential or player will never shut down.");
  }

  Player player(executor, std::move(player_id), std::move(sink_alsa_device));
  audio_common::Tasks tasks(executor);
  tasks.spawn(audio_common::watchdog_kicker(std::move(notify)));
  tasks.spawn(player.run());
  tasks.spawn(end_when_replaced(routing));
  co_await sigterm.async_wait(asio::use_awaitable);
  log::info(log_target, "Received process signal requesting to terminate gracefully. Shutting down.");
  co_await tasks.stop();
  co_await player.stop();
}

}  // namespace

std::string process_name(std::string_view player_id) {
  constexpr std::size_t longest = 15;
  std::string name = "tk-player-";
  while (!player_id.empty()) {
    const std::string_view character = base::first_character(player_id);
    if (name.size() + character.size() > longest) break;
    name += character;
    player_id.remove_prefix(character.size());
  }
  return name;
}

std::expected<void, std::string> run_player(const std::string& player_id, audio_common::NotifyEnvironment notify) {
  name_process(player_id);
  // Now, so that the first sound doesn't wait for it, and no track is blamed where it is missing.
  if (const auto loaded = audio_source_decoder::load_decoding_library(); !loaded) return loaded;
  RoutingService routing;
  auto device = routing.register_source(player_id);
  if (!device) return std::unexpected(device.error());

  // Static, and older than the blocking pool: the pool's threads touch it until they end.
  static asio::io_context loop(1);
  audio_common::Tasks tasks(loop.get_executor());
  tasks.spawn(run_until_sigterm(player_id, std::move(*device), routing, std::move(notify)));
  loop.run();
  return {};
}

}  // namespace trackvault::player
