// The client's services over the emulator, without hardware: two pseudo-terminals are the line.
#include "dovedez/client/loader.h"
#include "dovedez/main/accessory_services.h"
#include "dovedez/main/personalities.h"
#include "dovedez/main/termination.h"

namespace dovedez::main {

Task<int> run_loopback(Runtime& runtime, const Options& options) {
  log::info(log_target, "Starting loopback client emulator pair.");
  auto requests = utils::open_pseudo_terminal();
  auto answers = utils::open_pseudo_terminal();
  bus_binding::Connection& connection = bus_binding::Connection::open(runtime, options.session_bus);

  const auto link = client::loader::open_link(runtime, {std::move(answers.second), std::move(requests.first)});
  const client::ClientHandle client = client::start_app_client(runtime, link.app);
  const auto emulator = emulator::start(runtime, {std::move(requests.second), std::move(answers.first)},
                                        [client] { client.poll_notify(); });
  auto led_fields = co_await emulator.subscribe();

  dbus::DbusHandles handles;
  if (!options.disable_dbus) {
    auto& devel = runtime.make<dbus::devel::DevelInterface>(connection, emulator);
    handles = co_await serve_accessory(connection, client, options.auto_led_toggler, &devel);
    runtime.spawn(dbus::devel::forward_led_field(std::move(led_fields), *handles.devel));
  }
  if (options.automaton) runtime.spawn(emulator::automaton_task(runtime.clock(), emulator));

  co_await Termination::watch(runtime).wait();
  co_await release_buttons(runtime.clock(), handles);
  log::info(log_target, "Kindly asked to exit");
  co_return 0;
}

}  // namespace dovedez::main
