#include "audio_common/bus_call.h"

#include <dbus/dbus.h>
#include <fmt/format.h>
#include <memory>

#include "base/owned.h"

namespace audio_common {

namespace {

std::unexpected<BusError> fault(BusError::Kind kind, std::string text, std::string name = {}) {
  return std::unexpected(BusError{kind, std::move(name), std::move(text)});
}

class Error {
 public:
  Error() { ::dbus_error_init(&error_); }
  Error(const Error&) = delete;
  ~Error() { ::dbus_error_free(&error_); }
  operator DBusError*() { return &error_; }
  std::unexpected<BusError> as(BusError::Kind kind) const {
    return fault(kind, error_.message ? error_.message : "", error_.name ? error_.name : "");
  }

 private:
  DBusError error_;
};

void close_connection(DBusConnection* connection) {
  ::dbus_connection_close(connection);
  ::dbus_connection_unref(connection);
}
using Connection = base::Owned<DBusConnection, close_connection>;
using Message = base::Owned<DBusMessage, ::dbus_message_unref>;
using PendingCall = base::Owned<DBusPendingCall, ::dbus_pending_call_unref>;

// The bus library ends the process when it is handed a malformed name or text: they are checked before.
bool is_valid(const BusCall& call) {
  for (const BusValue& argument : call.arguments) {
    const auto* text = std::get_if<std::string>(&argument);
    if (text && (text->find('\0') != text->npos || !::dbus_validate_utf8(text->c_str(), nullptr))) return false;
  }
  return ::dbus_validate_bus_name(call.destination.c_str(), nullptr) &&
         ::dbus_validate_path(call.path.c_str(), nullptr) &&
         ::dbus_validate_interface(call.interface.c_str(), nullptr) &&
         ::dbus_validate_member(call.method.c_str(), nullptr);
}

struct Append {
  DBusMessageIter* place;

  bool operator()(const std::string& text) const {
    const char* bytes = text.c_str();
    return ::dbus_message_iter_append_basic(place, DBUS_TYPE_STRING, &bytes);
  }
  bool operator()(bool value) const {
    const dbus_bool_t wide = value;
    return ::dbus_message_iter_append_basic(place, DBUS_TYPE_BOOLEAN, &wide);
  }
  bool operator()(std::int32_t value) const { return number(DBUS_TYPE_INT32, value); }
  bool operator()(std::uint32_t value) const { return number(DBUS_TYPE_UINT32, value); }
  bool operator()(std::int64_t value) const { return number(DBUS_TYPE_INT64, value); }
  bool operator()(std::uint64_t value) const { return number(DBUS_TYPE_UINT64, value); }
  bool operator()(double value) const { return number(DBUS_TYPE_DOUBLE, value); }

 private:
  bool number(int type, auto value) const { return ::dbus_message_iter_append_basic(place, type, &value); }
};

template <class T>
T basic(DBusMessageIter& place) {
  T value;
  ::dbus_message_iter_get_basic(&place, &value);
  return value;
}

std::expected<std::vector<BusValue>, BusError> read_reply(DBusMessage* reply) {
  std::vector<BusValue> values;
  DBusMessageIter place;
  if (!::dbus_message_iter_init(reply, &place)) return values;
  do {
    switch (const int type = ::dbus_message_iter_get_arg_type(&place)) {
      case DBUS_TYPE_STRING:
      case DBUS_TYPE_OBJECT_PATH:
        values.emplace_back(basic<const char*>(place));
        break;
      case DBUS_TYPE_BOOLEAN:
        values.emplace_back(basic<dbus_bool_t>(place) != 0);
        break;
      case DBUS_TYPE_INT32:
        values.emplace_back(basic<std::int32_t>(place));
        break;
      case DBUS_TYPE_UINT32:
        values.emplace_back(basic<std::uint32_t>(place));
        break;
      case DBUS_TYPE_INT64:
        values.emplace_back(basic<std::int64_t>(place));
        break;
      case DBUS_TYPE_UINT64:
        values.emplace_back(basic<std::uint64_t>(place));
        break;
      case DBUS_TYPE_DOUBLE:
        values.emplace_back(basic<double>(place));
        break;
      default:
        return fault(BusError::Kind::reply, fmt::format("unexpected argument of type '{}'", char(type)));
    }
  } while (::dbus_message_iter_next(&place));
  return values;
}

// Null when none came in time. Drops what else is sent to this connection meanwhile, as any account may do: kept until
// the reply is there, as the library's own wait keeps it, its descriptors could fill this process's table.
Message send_and_wait(DBusConnection* connection, DBusMessage* message, std::chrono::milliseconds timeout) {
  using std::chrono::steady_clock;
  const auto end = steady_clock::now() + timeout;
  PendingCall call;
  ::dbus_connection_send_with_reply(connection, message, base::out(call), int(timeout.count()));
  const auto is_answered = [&] { return call && ::dbus_pending_call_get_completed(call.get()); };
  while (call && !is_answered()) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - steady_clock::now());
    if (left.count() <= 0 || !::dbus_connection_read_write_dispatch(connection, int(left.count()))) break;
  }
  return Message(is_answered() ? ::dbus_pending_call_steal_reply(call.get()) : nullptr);
}

}  // namespace

std::expected<std::vector<BusValue>, BusError> call_system_bus(const BusCall& call) {
  if (!is_valid(call)) return fault(BusError::Kind::call, "malformed name or argument");
  ::dbus_threads_init_default();
  Error error;
  const Connection connection(::dbus_bus_get_private(DBUS_BUS_SYSTEM, error));
  if (!connection) return error.as(BusError::Kind::connection);
  ::dbus_connection_set_exit_on_disconnect(connection.get(), false);

  const Message message(::dbus_message_new_method_call(call.destination.c_str(), call.path.c_str(),
                                                       call.interface.c_str(), call.method.c_str()));
  if (!message) return fault(BusError::Kind::call, "out of memory");
  DBusMessageIter place;
  ::dbus_message_iter_init_append(message.get(), &place);
  for (const BusValue& argument : call.arguments)
    if (!std::visit(Append{&place}, static_cast<const BusValue::variant&>(argument)))
      return fault(BusError::Kind::call, "out of memory");

  const Message reply = send_and_wait(connection.get(), message.get(), call.timeout);
  if (!reply) return fault(BusError::Kind::call, "no reply in time", DBUS_ERROR_NO_REPLY);
  if (::dbus_set_error_from_message(error, reply.get())) return error.as(BusError::Kind::call);
  return read_reply(reply.get());
}

std::expected<std::string, BusError> call_system_bus_for_text(const BusCall& call) {
  auto reply = call_system_bus(call);
  if (!reply) return std::unexpected(std::move(reply.error()));
  auto* text = reply->empty() ? nullptr : std::get_if<std::string>(&reply->front());
  if (!text) return fault(BusError::Kind::reply, "the reply holds no text");
  return std::move(*text);
}

}  // namespace audio_common
