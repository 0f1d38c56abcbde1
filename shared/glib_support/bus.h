// Method calls on the system bus, typed by their C++ values; from any thread.
//
//   const Method get{"com.dizo.BasicDeviceInfo1", "/com/dizo/BasicDeviceInfo1", "com.dizo.BasicDeviceInfo1", "Get"};
//   Result<std::map<std::string, std::string>> answer = call<std::map<std::string, std::string>>(bus, get, names);
//
// The types are those of bus_value.h. No result type gives `void`, several give a tuple. A reply of another type is an
// error, and so is one that names a descriptor which it doesn't bring.
#pragma once

#include <chrono>
#include <functional>
#include <gio/gio.h>

#include "glib_support/bus_value.h"
#include "glib_support/error.h"
#include "glib_support/handles.h"

namespace glib_support {

// The process's one connection, shared with whoever else uses it.
Result<Object<GDBusConnection>> system_bus();

// A connection of its own, for a plug-in: the shared one ends the process when the bus goes away.
Result<Object<GDBusConnection>> private_bus(GBusType type, GCancellable* cancellable = nullptr);

struct Method {
  const char *service, *path, *interface, *name;
  std::chrono::milliseconds timeout{-1};  // negative: GDBus's 25 s
  GCancellable* cancellable = nullptr;    // for a call that waits
};

// The D-Bus name of an error that the peer sent, else empty.
std::string remote_error_name(const Error& error);

// A call under way. When it is destroyed the call is cancelled, and its function is not called any more.
class PendingCall {
 public:
  PendingCall() = default;
  explicit PendingCall(GCancellable* cancellable) : cancellable_(cancellable) {}

 private:
  static void end(GCancellable* cancellable);
  base::Owned<GCancellable, end> cancellable_;
};

// Arguments or results as they travel: a tuple, and the descriptors that it names.
struct Body {
  Variant values;
  Object<GUnixFDList> descriptors;
};

template <class... T>
Body pack(const T&... values) {
  Packing packing;
  Variant tuple = share(BusValue<std::tuple<T...>>::pack_all(packing, values...));
  return {std::move(tuple), std::move(packing.descriptors)};
}

// For bodies that are built or read by hand. Without `reply_type` any reply is taken.
Result<Body> call_with_body(GDBusConnection* bus, const Method& method, const Body& arguments, const char* reply_type);
[[nodiscard]] PendingCall begin_call_with_body(GDBusConnection* bus, const Method& method, const Body& arguments,
                                               const char* reply_type,
                                               std::move_only_function<void(Result<Body>)> done);

Error missing_descriptor();

// The body's first values, which must have these types.
template <class... T>
auto unpack(const Result<Body>& reply) {
  const auto flatten = [](std::tuple<T...> all) {
    if constexpr (sizeof...(T) == 1) return std::get<0>(std::move(all));
    if constexpr (sizeof...(T) > 1) return all;
  };
  using Values = Result<decltype(flatten({}))>;
  if (!reply) return Values(std::unexpect, reply.error());
  if constexpr (sizeof...(T) == 0) {
    return Values();
  } else {
    Unpacking unpacking{reply->descriptors.get()};
    auto all = BusValue<std::tuple<T...>>::unpack(unpacking, reply->values.get());
    return unpacking.whole ? Values(flatten(std::move(all))) : Values(std::unexpect, missing_descriptor());
  }
}

template <class... Results, class... Arguments>
auto call(GDBusConnection* bus, const Method& method, const Arguments&... arguments) {
  const std::string type = BusValue<std::tuple<Results...>>::type();
  return unpack<Results...>(call_with_body(bus, method, pack(arguments...), type.c_str()));
}

// `done` gets what `call` returns, on the thread's default main context.
template <class... Results, class Done, class... Arguments>
[[nodiscard]] PendingCall begin_call(GDBusConnection* bus, const Method& method, Done done,
                                     const Arguments&... arguments) {
  const std::string type = BusValue<std::tuple<Results...>>::type();
  return begin_call_with_body(
      bus, method, pack(arguments...), type.c_str(),
      [done = std::move(done)](Result<Body> reply) mutable { done(unpack<Results...>(reply)); });
}

}  // namespace glib_support
