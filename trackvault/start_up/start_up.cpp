#include "trackvault/start_up/start_up.h"

#include <filesystem>

#include "audio_common/bus_call.h"
#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "audio_common/sigterm.h"
#include "trackvault/content_store/player_link.h"
#include "trackvault/content_store/player_separate_process.h"
#include "trackvault/content_store/trackvault.h"
#include "trackvault/storage/memory_card.h"
#include "trackvault/tk_scheduling/scheduling_link.h"
#include "trackvault/tk_webserver/web_server.h"

namespace trackvault::start_up {

namespace asio = audio_common::asio;
namespace log = audio_common::log;
using namespace content_store;
using audio_common::BusError;

namespace {

constexpr std::string_view log_target = "trackvault";
constexpr const char* database_path = "db.json";
constexpr const char* static_web_content = "./static";
constexpr const char* player_socket = "/run/trackvault/player-io/trackvault.sock";
constexpr std::size_t external_events_capacity = 100;

void create_folder(const char* path) {
  std::error_code failed;
  std::filesystem::create_directories(path, failed);
  if (!failed) return;
  audio_common::fatal(fmt::format("could not create directory for static web content: {}", failed.message()));
}

// The memory card may be pulled, or used by others, when the store has ended.
std::expected<void, std::string_view> release_storage_area() {
  const auto reply = audio_common::call_system_bus(storage::storage_call("ReleaseStorage"));
  if (reply || reply.error().kind == BusError::Kind::reply) return {};
  if (reply.error().kind == BusError::Kind::connection) return std::unexpected("fail dbus connect");
  if (reply.error().text.find("Storage not found.") != std::string::npos) return {};  // there was none
  log::warn(log_target, "{}", reply.error().text);
  return std::unexpected("release_area call failed");
}

// What needs the store's content to begin with.
struct Store {
  Store(const asio::any_io_executor& executor, storage::subsystems::database::LoadedDB content,
        Trackvault::Surroundings surroundings)
      : trackvault(executor, std::move(content), std::move(surroundings)),
        player_link(executor, trackvault),
        sessions(trackvault),
        server(executor, tk_webserver::routes(trackvault, sessions)) {}

  Trackvault trackvault;
  PlayerLink player_link;
  tk_webserver::Sessions sessions;
  http::Server server;
};

class Service {
 public:
  Service(const asio::any_io_executor& executor, StoreOptions options, std::function<void()> stop_program)
      : executor_(executor),
        options_(std::move(options)),
        stop_program_(std::move(stop_program)),
        external_events_(std::make_shared<postwire::Events>(executor, external_events_capacity)),
        player_factory_(executor),
        tasks_(executor) {}

  // Runs until cancelled; what it has made by then is stop()'s to take apart.
  Task<> run() {
    co_await make_store();
    Trackvault& trackvault = store_->trackvault;
    log::info(log_target, "Initializing player factory subsystem.");
    log::info("trackvault::trackvault::monitor", "Create the player factory subsystem");
    need(store_->player_link.listen(player_socket));
    trackvault.spawn_players();
    log::info(log_target, "The trackvault is now able to create players. Continuing startup...");

    log::info(log_target, "Entering handling of all I/O.");
    tasks_.spawn(trackvault.track_storage().run());
    tasks_.spawn(trackvault.db().run());
    tasks_.spawn(store_->player_link.run());
    tasks_.spawn(tk_scheduling::run(trackvault, options_.settings_file));
    tasks_.spawn(follow_external_broker());
    need(store_->server.listen(options_.listener));
    co_await player_factory_.wait(std::chrono::seconds(10));
    tasks_.spawn(audio_common::watchdog_kicker(std::move(options_.notify)));
    co_await tasks_.wait();
  }

  Task<> stop() {
    if (store_) co_await store_->server.stop();
    co_await tasks_.stop();
    if (store_) co_await store_->player_link.stop();
    co_await player_factory_.stop_all();
    if (store_) co_await store_->trackvault.stop();
    external_events_->close();
  }

 private:
  Task<> make_store() {
    auto content = co_await audio_common::blocking([] { return storage::subsystems::database::load(database_path); });
    log::info(log_target, "Initializing external MQTT.");
    auto external_link = co_await postwire::PostWireClient::create(external_events_);
    need(external_link);
    create_folder(static_web_content);

    const auto make_track_storage = [this](storage::StoreAccess& store) {
      return storage::make_track_storage(executor_, store, options_.internal_storage_dir);
    };
    store_ = std::make_unique<Store>(executor_, std::move(content),
                                     Trackvault::Surroundings{.make_track_storage = make_track_storage,
                                                              .player_factory = player_factory_,
                                                              .external_link = std::move(*external_link),
                                                              .stop_program = stop_program_,
                                                              .database_path = database_path});
    co_await store_->trackvault.track_storage().open();
  }

  Task<> follow_external_broker() {
    while (auto event = co_await external_events_->receive()) {
      co_await store_->trackvault.on_external_mqtt_event(std::move(*event));
    }
  }

  // The store is of no use without it.
  static void need(const auto& result) {
    if (!result) audio_common::fatal(result.error());
  }

  asio::any_io_executor executor_;
  StoreOptions options_;
  std::function<void()> stop_program_;
  std::shared_ptr<postwire::Events> external_events_;
  SeparateProcessPlayers player_factory_;
  std::unique_ptr<Store> store_;
  audio_common::Tasks tasks_;
};

// Thrown once, by the termination signal or with the site's end.
class ShutdownSwitch {
 public:
  explicit ShutdownSwitch(const asio::any_io_executor& executor) : thrown_now_(executor) {}
  void turn() {
    is_thrown_ = true;
    thrown_now_.notify_all();
  }
  Task<> wait() {
    while (!is_thrown_) co_await thrown_now_.wait();
  }

 private:
  bool is_thrown_ = false;
  audio_common::Wakeup thrown_now_;
};

Task<> run_until_stopped(StoreOptions options) {
  const auto executor = co_await asio::this_coro::executor;
  ShutdownSwitch shutdown(executor);
  audio_common::SigtermSet sigterm(executor);
  boost::system::error_code failed;
  sigterm.add(SIGTERM, failed);
  if (failed) log::warn(log_target, "Failed to register signal handler. Graceful shutdown will not be possible.");
  sigterm.async_wait([&](const boost::system::error_code& cancelled, int) {
    if (cancelled) return;
    log::info(log_target, "Received SIGTERM signal. Stopping main loop.");
    shutdown.turn();
  });

  Service service(executor, std::move(options), [&] { shutdown.turn(); });
  std::vector<Task<>> either;
  either.push_back(service.run());
  either.push_back(shutdown.wait());
  co_await audio_common::race(std::move(either));
  co_await service.stop();
}

}  // namespace

void run_store(StoreOptions options) {
  http::set_up_heap();  // the database is read before there is a server
  log::info(log_target, "Starting trackvault");
  asio::io_context loop(1);
  audio_common::Tasks tasks(loop.get_executor());
  tasks.spawn(run_until_stopped(std::move(options)));
  loop.run();
  // Its threads end before the libraries that they used.
  audio_common::blocking_pool().join();
  const auto released = release_storage_area();
  if (!released) log::warn(log_target, "Failed to release storage area: {}", released.error());
  log::info(log_target, "Main loop stopped. Exiting trackvault.");
}

}  // namespace trackvault::start_up
