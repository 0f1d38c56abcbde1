#include "dovedez/bus_binding/object.h"

#include <cstring>

#include "audio_common/time_limit.h"
#include "base/at_end.h"

namespace dovedez::bus_binding {

namespace {

// A mode switch may keep the others waiting for long, and the daemon doesn't count calls that want no reply. Nobody may
// use up another's room, so they have none in common. The daemon bounds the connections that a user has at a time, and
// the calls of one that is closed don't wait any longer.
constexpr std::size_t most_calls_of_a_connection = 16;
constexpr std::size_t longest_text = 4096;  // bytes; what waits is small

constexpr const char* value_types[] = {"b", "i", "u", "s"};

Result<> checked(int result) { return result < 0 ? std::unexpected(Error::of(result)) : Result<>(); }

// Up to the first argument of another type.
Result<Values> read_values(sd_bus_message* message) {
  Values values;
  for (const char type : std::string_view(sd_bus_message_get_signature(message, false))) {
    if (!std::strchr("bius", type)) break;
    union {
      std::int32_t number;
      const char* text;
    } read;
    // The daemon lets texts through that sd-bus won't read: those with a noncharacter, such as U+FFFF.
    if (sd_bus_message_read_basic(message, type, &read) <= 0)
      return failure(SD_BUS_ERROR_INVALID_ARGS, "An argument can't be read.");
    if (type == 'b') values.emplace_back(read.number != 0);
    if (type == 'i') values.emplace_back(read.number);
    if (type == 'u') values.emplace_back(std::uint32_t(read.number));
    if (type != 's') continue;
    if (std::strlen(read.text) > longest_text) return failure(SD_BUS_ERROR_INVALID_ARGS, "An argument is too long.");
    values.emplace_back(std::string(read.text));
  }
  return values;
}

Result<Values> read_arguments(sd_bus_message* call, const std::string& signature) {
  if (sd_bus_message_has_signature(call, signature.c_str()) > 0) return read_values(call);
  return failure(SD_BUS_ERROR_INVALID_ARGS, fmt::format("Invalid arguments '{}', expecting '{}'.",
                                                        sd_bus_message_get_signature(call, true), signature));
}

// Hands the value to the function as C's variable arguments want it.
int with_plain(const Value& value, const auto& use) {
  return std::visit(
      [&]<class T>(const T& held) {
        if constexpr (std::is_same_v<T, std::string>)
          return use(value_types[value.index()], held.c_str());
        else
          return use(value_types[value.index()], held);
      },
      value);
}

void log_failed_change(const Result<>& sent, const char* property, std::string_view log_target) {
  if (!sent) log::error(log_target, "Could not signal change for {} property: {}", property, sent.error().text());
}

std::unexpected<Error> unknown_interface(std::string_view name) {
  return failure(SD_BUS_ERROR_UNKNOWN_INTERFACE, fmt::format("Unknown interface '{}'.", name));
}

}  // namespace

Object::Object(Connection& connection, Interface interface)
    : connection_(connection), interface_(std::move(interface)), turn_(connection.runtime().executor()) {}

void Object::serve() {
  const int result = sd_bus_add_object(connection_.get(), base::out(slot_), interface_.path,
                                       sd_bus_support::message_handler<&Object::on_call>, this);
  if (result < 0) stop(fmt::format("Could not serve {}", interface_.path), std::strerror(-result));
  if (!interface_.guard) return;
  const Result<> followed = connection_.on_departure([this](const char* name) {
    const auto caller = callers_.find(name);
    if (caller == callers_.end()) return;
    caller->second.has_left = true;
    caller->second.departure.notify_all();
  });
  if (!followed) stop("Could not follow the bus's peers", followed.error().text());
}

// The bus's policy goes by the interface that a call names, so one that names none finds nothing.
const Method* Object::method_of(sd_bus_message* call) const {
  for (const Method& method : interface_.methods)
    if (sd_bus_message_is_method_call(call, interface_.name, method.name) > 0) return &method;
  return nullptr;
}

Result<const Property*> Object::property_named(std::string_view interface, std::string_view name) const {
  if (!interface.empty() && interface != interface_.name) return unknown_interface(interface);
  for (const Property& property : interface_.properties)
    if (name == property.name) return &property;
  return failure(SD_BUS_ERROR_UNKNOWN_PROPERTY, fmt::format("Unknown property '{}'.", name));
}

// The one that the first two arguments name.
Result<const Property*> Object::property_in(sd_bus_message* call, const char* signature) const {
  const Result<Values> names = read_arguments(call, signature);
  if (!names) return std::unexpected(names.error());
  return property_named(std::get<std::string>(names->at(0)), std::get<std::string>(names->at(1)));
}

int Object::on_call(sd_bus_message* call) {
  static constexpr struct {
    const char *interface, *member;
    Handler handler;
  } standard[] = {{"org.freedesktop.DBus.Introspectable", "Introspect", &Object::describe},
                  {properties_interface, "Get", &Object::get},
                  {properties_interface, "GetAll", &Object::get_all},
                  {properties_interface, "Set", &Object::set}};
  Handler handler = method_of(call) ? &Object::run_method : nullptr;
  for (const auto& row : standard)
    if (sd_bus_message_is_method_call(call, row.interface, row.member) > 0) handler = row.handler;
  if (!handler) return 0;
  if (caller_of(call)->second.calls < most_calls_of_a_connection)
    connection_.runtime().spawn(answer(Message(sd_bus_message_ref(call)), handler));
  else
    sd_bus_reply_method_errorf(call, SD_BUS_ERROR_LIMITS_EXCEEDED, "Too many calls are waiting.");
  return 1;
}

Task<> Object::answer(Message call, Handler handler) {
  const auto caller = caller_of(call.get());
  ++caller->second.calls;
  const base::AtEnd done([this, caller] {
    if (--caller->second.calls == 0) callers_.erase(caller);
  });
  Message reply;
  Result<> result = checked(sd_bus_message_new_method_return(call.get(), base::out(reply)));
  if (result) result = co_await (this->*handler)(call.get(), reply.get());
  // A reply that can't be sent is a bus that is going, which the connection notices by itself.
  connection_.sent(result ? sd_bus_send(nullptr, reply.get(), nullptr)
                          : sd_bus_reply_method_errorf(call.get(), result.error().name.c_str(), "%s",
                                                       result.error().message.c_str()));
}

Object::Callers::iterator Object::caller_of(sd_bus_message* call) {
  const char* const sender = sd_bus_message_get_sender(call);
  return callers_.try_emplace(sender ? sender : "", connection_.runtime().executor()).first;
}

Task<Result<Object::Turn>> Object::take_turn(sd_bus_message* call) {
  if (!interface_.guard) co_return Turn();
  const auto departure_of = [](Caller& caller) -> Task<> {
    while (!caller.has_left) co_await caller.departure.wait();
  };
  auto departure = departure_of(caller_of(call)->second);
  auto lock = turn_.lock();
  auto turn = co_await audio_common::before(std::move(departure), std::move(lock));
  if (!turn) co_return failure(SD_BUS_ERROR_DISCONNECTED, "The caller has left the bus.");
  co_return std::move(*turn);
}

Task<Result<>> Object::authorize(sd_bus_message* call, const char* member) {
  return interface_.guard ? interface_.guard(sd_bus_message_get_sender(call), member) : at_once<void>({});
}

Task<Result<>> Object::describe(sd_bus_message*, sd_bus_message* reply) {
  co_return checked(sd_bus_message_append(reply, "s", introspect(interface_).c_str()));
}

Task<Result<>> Object::run_method(sd_bus_message* call, sd_bus_message* reply) {
  const Method& method = *method_of(call);
  std::string signature;
  for (const Argument& argument : method.in) signature += argument.type;
  const Result<Values> arguments = read_arguments(call, signature);
  if (!arguments) co_return std::unexpected(arguments.error());
  const Result<Turn> turn = co_await take_turn(call);
  if (!turn) co_return std::unexpected(turn.error());
  Result<> result = co_await authorize(call, method.name);
  if (!result) co_return result;

  const Result<Values> values = co_await method.run(*arguments);
  if (!values) co_return std::unexpected(values.error());
  const auto append = [reply](const char* type, auto plain) { return sd_bus_message_append(reply, type, plain); };
  for (const Value& value : *values)
    if (result) result = checked(with_plain(value, append));
  co_return result;
}

Task<Result<>> Object::get(sd_bus_message* call, sd_bus_message* reply) {
  const auto property = property_in(call, "ss");
  if (!property) co_return std::unexpected(property.error());
  const Result<Turn> turn = co_await take_turn(call);
  if (!turn) co_return std::unexpected(turn.error());
  const Result<Value> value = co_await (*property)->get();
  if (!value) co_return std::unexpected(value.error());
  const auto append = [reply](const char* type, auto plain) { return sd_bus_message_append(reply, "v", type, plain); };
  co_return checked(with_plain(*value, append));
}

// A property that can't be read is left out.
Task<Result<>> Object::get_all(sd_bus_message* call, sd_bus_message* reply) {
  const Result<Values> names = read_arguments(call, "s");
  if (!names) co_return std::unexpected(names.error());
  const std::string_view name = std::get<std::string>(names->front());
  if (name.starts_with("org.freedesktop.DBus.")) co_return checked(sd_bus_message_append(reply, "a{sv}", 0));
  if (!name.empty() && name != interface_.name) co_return unknown_interface(name);

  const Result<Turn> turn = co_await take_turn(call);
  if (!turn) co_return std::unexpected(turn.error());
  int result = sd_bus_message_open_container(reply, 'a', "{sv}");
  for (const Property& property : interface_.properties) {
    const Result<Value> value = co_await property.get();
    const auto append = [&](const char* type, auto plain) {
      return sd_bus_message_append(reply, "{sv}", property.name, type, plain);
    };
    if (value && result >= 0) result = with_plain(*value, append);
  }
  co_return checked(result < 0 ? result : sd_bus_message_close_container(reply));
}

Task<Result<>> Object::set(sd_bus_message* call, sd_bus_message*) {
  const auto found = property_in(call, "ssv");
  if (!found) co_return std::unexpected(found.error());
  const Property& property = **found;
  if (!property.set)
    co_return failure(SD_BUS_ERROR_PROPERTY_READ_ONLY, fmt::format("Property '{}' is not writable.", property.name));
  if (sd_bus_message_enter_container(call, 'v', property.type) <= 0)
    co_return failure(SD_BUS_ERROR_INVALID_ARGS,
                      fmt::format("Property '{}' is of the type '{}'.", property.name, property.type));
  const Result<Values> wanted = read_values(call);
  if (!wanted) co_return std::unexpected(wanted.error());

  const Result<Turn> turn = co_await take_turn(call);
  if (!turn) co_return std::unexpected(turn.error());
  Result<> result = co_await authorize(call, property.name);
  if (!result) co_return result;
  result = co_await property.set(wanted->front());
  if (!result) co_return result;
  const Result<Value> value = co_await property.get();
  co_return send_change(property.name, value);
}

Result<> Object::send_change(const char* property, const Result<Value>& value) {
  if (!value) return std::unexpected(value.error());
  return connection_.sent(with_plain(*value, [&](const char* type, auto plain) {
    return sd_bus_emit_signal(connection_.get(), interface_.path, properties_interface, "PropertiesChanged", "sa{sv}as",
                              interface_.name, 1, property, type, plain, 0);
  }));
}

void Object::announce(const char* property, const Value& value, std::string_view log_target) {
  log_failed_change(send_change(property, value), property, log_target);
}

Task<> Object::announce(const char* property, std::string_view log_target) {
  const Property* const found = property_named("", property).value();
  const Result<Value> value = co_await found->get();
  log_failed_change(send_change(property, value), property, log_target);
}

}  // namespace dovedez::bus_binding
