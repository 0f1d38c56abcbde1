// An object with one interface on the bus. Every call is answered by a task of its own, so a member may take its time;
// sd-bus's own tables would want a property's value at once. Peer, parent nodes and unknown members stay with sd-bus.
#pragma once

#include <map>

#include "dovedez/bus_binding/interface.h"

namespace dovedez::bus_binding {

class Object {
 public:
  Object(Connection& connection, Interface interface);

  const Interface& interface() const { return interface_; }
  void serve();  // a failure is a stop

  // A signal that can't be sent is a stop.
  template <class... Arguments>
  void emit(const char* signal, const char* types, Arguments... arguments) {
    const int result =
        sd_bus_emit_signal(connection_.get(), interface_.path, interface_.name, signal, types, arguments...);
    if (const Result<> sent = connection_.sent(result); !sent)
      stop(fmt::format("Could not emit {}", signal), sent.error().text());
  }

  // PropertiesChanged, with this value or with the one that a read gives now. A failure is logged.
  void announce(const char* property, const Value& value, std::string_view log_target);
  Task<> announce(const char* property, std::string_view log_target);

 private:
  // Each fills the reply.
  using Handler = Task<Result<>> (Object::*)(sd_bus_message* call, sd_bus_message* reply);
  Task<Result<>> describe(sd_bus_message* call, sd_bus_message* reply);
  Task<Result<>> run_method(sd_bus_message* call, sd_bus_message* reply);
  Task<Result<>> get(sd_bus_message* call, sd_bus_message* reply);
  Task<Result<>> get_all(sd_bus_message* call, sd_bus_message* reply);
  Task<Result<>> set(sd_bus_message* call, sd_bus_message* reply);

  using Turn = audio_common::Mutex::Guard;
  // A connection with calls under way.
  struct Caller {
    explicit Caller(const asio::any_io_executor& executor) : departure(executor) {}
    std::size_t calls = 0;
    bool has_left = false;
    Wakeup departure;
  };
  using Callers = std::map<std::string, Caller, std::less<>>;

  int on_call(sd_bus_message* call);
  Task<> answer(Message call, Handler handler);
  Callers::iterator caller_of(sd_bus_message* call);
  // Once the arguments are read: a call that is refused for them doesn't wait.
  Task<Result<Turn>> take_turn(sd_bus_message* call);
  Task<Result<>> authorize(sd_bus_message* call, const char* member);
  const Method* method_of(sd_bus_message* call) const;
  Result<const Property*> property_named(std::string_view interface, std::string_view name) const;
  Result<const Property*> property_in(sd_bus_message* call, const char* signature) const;
  Result<> send_change(const char* property, const Result<Value>& value);

  Connection& connection_;
  Interface interface_;
  audio_common::Mutex turn_;
  Callers callers_;
  sd_bus_support::Slot slot_;
};

}  // namespace dovedez::bus_binding
