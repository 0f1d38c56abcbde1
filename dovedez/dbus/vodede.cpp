#include "dovedez/dbus/vodede.h"

#include <set>

namespace dovedez::dbus::vodede {

namespace {

constexpr std::string_view log_target = "dovedez::dbus::vodede";

constexpr bus_binding::Peer port_daemon{"com.dizo.DIZozerud.State", "/com/dizo/DIZozerud/State",
                                        "com.dizo.DIZozerud.State"};
constexpr bus_binding::PeerMethod get_name_owner{bus_binding::bus_daemon, "GetNameOwner", "s", nullptr};
constexpr bus_binding::PeerMethod get_port_props{port_daemon, "GetPortProps", "", "ia(sibbbba(sb))"};
constexpr bus_binding::PeerMethod delete_port{port_daemon, "DeletePort", "u", ""};
constexpr bus_binding::PeerMethod create_port{port_daemon, "CreatePort", "ubbbbbbsssa(suu)a(sss)", ""};

// By their indexes.
constexpr Button port_list[] = {Button::Ch1, Button::Ch2, Button::Ch3, Button::VolUp, Button::VolDown, Button::Mute};

std::set<std::int32_t> port_indexes(sd_bus_message* port_props) {
  std::set<std::int32_t> indexes;
  if (sd_bus_message_skip(port_props, "i") < 0 || sd_bus_message_enter_container(port_props, 'a', nullptr) <= 0)
    return indexes;
  std::int32_t index;
  while (sd_bus_message_enter_container(port_props, 'r', "sibbbba(sb)") > 0 &&
         sd_bus_message_read(port_props, "si", nullptr, &index) > 0 &&
         sd_bus_message_skip(port_props, "bbbba(sb)") >= 0 && sd_bus_message_exit_container(port_props) >= 0)
    indexes.insert(index);
  return indexes;
}

class Bridge {
 public:
  Bridge(bus_binding::Connection& connection, bus_binding::Object& monitor)
      : connection_(connection),
        monitor_(monitor),
        wakeup_(connection.runtime().executor()),
        requests_(connection.runtime().executor(), 8) {
    requests_.wakes(wakeup_);
    const bus_binding::Result<> watched = connection_.on_new_owner(port_daemon.name, [this] {
      daemon_started_ = true;
      wakeup_.notify_one();
    });
    if (!watched) stop("Could not watch for vodede", watched.error().text());
  }

  VodedeHandle handle() { return VodedeHandle(requests_); }

  Task<> bridge_task() {
    const auto owner = co_await connection_.call(get_name_owner, port_daemon.name);
    if (owner)
      daemon_started_ = true;
    else if (owner.error().name != SD_BUS_ERROR_NAME_HAS_NO_OWNER)
      log::error(log_target, "Unexpected dbus error: {}", owner.error().text());

    for (;;) {
      while (!daemon_started_ && requests_.size() == 0) co_await wakeup_.wait();
      if (std::exchange(daemon_started_, false)) co_await create_ports();
      auto request = requests_.try_receive();
      if (!request) continue;
      if (const auto* click = std::get_if<ButtonClicked>(&*request)) {
        const std::int32_t port = row_of(click->button).port_index;
        monitor_.emit("IOStateChanged", "a(isi)", 2, port, "closed", -1, port, "open", -1);
        continue;
      }
      co_await delete_ports();
      respond(std::get<Unregister>(*request), {}, log_target, "Unregister");
    }
  }

 private:
  Task<> delete_ports() {
    const auto props = co_await connection_.call(get_port_props);
    if (!props) co_return log::error(log_target, "Could not get port props from vodede: {}", props.error().text());
    const std::set<std::int32_t> present = port_indexes(props->get());
    for (const Button button : port_list) {
      const std::int32_t port = row_of(button).port_index;
      if (!present.contains(port)) continue;
      const auto deleted = co_await connection_.call(delete_port, port);
      if (!deleted) log::error(log_target, "Could not delete volume controller port: {}", deleted.error().text());
    }
  }

  // Ports of an earlier run name a provider that has gone.
  Task<> create_ports() {
    co_await delete_ports();
    for (const Button button : port_list) {
      const ButtonRow& row = row_of(button);
      const auto created = co_await connection_.call(
          create_port, row.port_index, true, false, false, false, true, true, row.port_name, "Button", "externalio", 0,
          2, "dbus", "bus_name", connection_.unique_name(), "dbus", "object_path", monitor_.interface().path);
      if (!created) log::error(log_target, "Could not create volume controller port: {}", created.error().text());
    }
  }

  bus_binding::Connection& connection_;
  bus_binding::Object& monitor_;
  Wakeup wakeup_;
  Channel<VodedeRequest> requests_;
  bool daemon_started_ = false;
};

}  // namespace

VodedeHandle start_bridge(bus_binding::Connection& connection, bus_binding::Object& monitor) {
  Bridge& bridge = connection.runtime().make<Bridge>(connection, monitor);
  connection.runtime().spawn(bridge.bridge_task());
  return bridge.handle();
}

}  // namespace dovedez::dbus::vodede
