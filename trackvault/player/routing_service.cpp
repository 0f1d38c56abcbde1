#include "trackvault/player/routing_service.h"

#include <boost/asio/posix/stream_descriptor.hpp>
#include <fcntl.h>

#include "audio_common/bus_call.h"
#include "trackvault/tk_shared/player_messages.h"

namespace trackvault::player {

namespace asio = audio_common::asio;
namespace mix_desk = tk_shared::mix_desk;

namespace {

constexpr const char* owner_changes =
    "type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='com.dizo.MixDesk'";

using Message = base::Owned<DBusMessage, dbus_message_unref>;

// Whether the name has another owner than before: not when it is only lost, nor when it gets its first one.
bool tells_of_successor(DBusMessage* message, bool& has_left) {
  const char *name = "", *former = "", *owner = "";
  if (!::dbus_message_has_sender(message, DBUS_SERVICE_DBUS) ||
      !::dbus_message_is_signal(message, DBUS_INTERFACE_DBUS, "NameOwnerChanged") ||
      !::dbus_message_get_args(message, nullptr, DBUS_TYPE_STRING, &name, DBUS_TYPE_STRING, &former, DBUS_TYPE_STRING,
                               &owner, DBUS_TYPE_INVALID)) {
    return false;
  }
  has_left |= *former != '\0';
  return has_left && *owner != '\0';
}

}  // namespace

std::expected<std::string, std::string> RoutingService::register_source(const std::string& player_id) {
  if (!watch()) return std::unexpected("Could not open connection to system dbus");
  const std::string registration = json::compact(json::Value(json::Object{{"Name", player_id}}));
  const auto text = audio_common::call_system_bus_for_text(
      {"com.dizo.MixDesk", "/com/dizo/MixDesk", "com.dizo.MixDesk.Application", "Register", {registration}});
  if (!text) return std::unexpected("Could not register player in MixDesk: " + text.error().text);
  const auto reply = json::read<mix_desk::Reply>(*text);
  if (!reply) return std::unexpected("Could not parse response from MixDesk: " + reply.error().message());
  if (const auto* error = std::get_if<mix_desk::Error>(&*reply)) {
    return std::unexpected("Error from MixDesk: " + error->error);
  }
  return std::get<mix_desk::Success>(*reply).sink_alsa_device;
}

bool RoutingService::watch() {
  bus_.reset(::dbus_bus_get(DBUS_BUS_SYSTEM, nullptr));
  if (!bus_) return false;
  ::dbus_connection_set_exit_on_disconnect(bus_.get(), false);
  DBusError error = DBUS_ERROR_INIT;  // given one, the call waits for the bus
  ::dbus_bus_add_match(bus_.get(), owner_changes, &error);
  const bool watches = !::dbus_error_is_set(&error);
  ::dbus_error_free(&error);
  return watches;
}

audio_common::Task<> RoutingService::replaced() {
  int descriptor = -1;
  if (!::dbus_connection_get_unix_fd(bus_.get(), &descriptor)) co_return;
  asio::posix::stream_descriptor readable(co_await asio::this_coro::executor, ::fcntl(descriptor, F_DUPFD_CLOEXEC, 0));
  bool has_left = false;
  while (::dbus_connection_read_write(bus_.get(), 0)) {
    while (const Message message{::dbus_connection_pop_message(bus_.get())}) {
      if (tells_of_successor(message.get(), has_left)) co_return;
    }
    co_await readable.async_wait(readable.wait_read, asio::use_awaitable);
  }
}

}  // namespace trackvault::player
