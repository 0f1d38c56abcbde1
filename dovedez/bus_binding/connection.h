// An sd-bus connection, driven by the loop. Arguments are given as sd_bus_message_append takes them.
#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>
#include <expected>
#include <string>

#include "dovedez/runtime.h"
#include "sd_bus_support/owner_match.h"

namespace dovedez::bus_binding {

using sd_bus_support::Message;

struct Error {
  std::string name, message;

  static Error of(int result);  // sd-bus's negative error number
  std::string text() const { return name + ": " + message; }
};

template <class T = void>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> failure(std::string name, std::string message) {
  return std::unexpected(Error{std::move(name), std::move(message)});
}

// An interface of somebody else's object.
struct Peer {
  const char *name, *path, *interface;
};
inline constexpr Peer bus_daemon{"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"};
inline constexpr const char* properties_interface = "org.freedesktop.DBus.Properties";

struct PeerMethod {
  Peer peer;
  const char *member, *arguments;
  const char* reply;  // its signature, with which any other is an error; null: whatever comes
};

class Connection {
 public:
  static Connection& open(Runtime& runtime, bool session_bus);  // a failure is a stop
  Connection(Runtime& runtime, sd_bus_support::Bus bus);

  Runtime& runtime() const { return runtime_; }
  sd_bus* get() const { return bus_.get(); }
  const char* unique_name() const { return unique_name_; }

  // A name that somebody holds on to is a stop, and from then on so is the loss of the bus.
  void request_name(const char* name);

  template <class... Arguments>
  Task<Result<Message>> call(const PeerMethod& method, Arguments... arguments) {
    Message message;
    int result = sd_bus_message_new_method_call(get(), base::out(message), method.peer.name, method.peer.path,
                                                method.peer.interface, method.member);
    if (result >= 0) result = sd_bus_message_append(message.get(), method.arguments, arguments...);
    return send_call(result, std::move(message), method.reply);
  }

  // To be given the result of whatever has sent a message through get(): sd-bus may have more to wait for then.
  Result<> sent(int result);

  // All hold for the life of the connection.
  Result<> subscribe(const sd_bus_support::Signal& signal, sd_bus_support::OwnerMatch::Handler handler);
  Result<> on_new_owner(const char* name, std::function<void()> handler);
  Result<> on_departure(std::function<void(const char* name)> handler);  // of any peer from the bus

 private:
  struct OwnerWatch;
  Result<> watch_owners(const std::string& which, std::function<void(const char* name, bool owned)> handler);
  Task<Result<Message>> send_call(int built, Message message, const char* reply_signature);
  void process();
  void await_work();
  void await_descriptor(asio::posix::descriptor_base::wait_type what, bool& waiting);

  Runtime& runtime_;
  sd_bus_support::Bus bus_;
  const char* unique_name_ = "";
  asio::posix::stream_descriptor socket_;  // a duplicate, only to wait on
  asio::steady_timer timer_;
  std::uint64_t timer_usec_ = UINT64_MAX;
  bool reading_ = false, writing_ = false, serving_ = false, lost_ = false;
};

}  // namespace dovedez::bus_binding
