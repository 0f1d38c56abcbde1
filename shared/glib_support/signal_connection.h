// A handler of a GObject's signal that ends with its owner, or with the object if that goes first.
//
//   finished_ = connect<void(SoupMessage*)>(message, "finished", [this](SoupMessage*) { ... });
#pragma once

#include <functional>
#include <glib-object.h>

#include "base/c_function.h"
#include "glib_support/handles.h"

namespace glib_support {

class SignalConnection {
 public:
  SignalConnection() = default;
  SignalConnection(void* object, gulong id) : handler_(new Handler{{}, id}) {
    g_weak_ref_init(&handler_->object, object);
  }

 private:
  struct Handler {
    GWeakRef object;
    gulong id;
  };
  static void end(Handler* handler) {
    const Object<void> object(g_weak_ref_get(&handler->object));
    if (object && g_signal_handler_is_connected(object.get(), handler->id))
      g_signal_handler_disconnect(object.get(), handler->id);
    g_weak_ref_clear(&handler->object);
    delete handler;
  }
  base::Owned<Handler, end> handler_;
};

namespace detail {
template <class Signature>
struct SignalHandler;
template <class Result, class... Arguments>
struct SignalHandler<Result(Arguments...)> {
  std::move_only_function<Result(Arguments...)> function;
  Result call(Arguments... arguments) { return function(arguments...); }
};
}  // namespace detail

// `Signature` is the signal's own, without the user data.
template <class Signature>
[[nodiscard]] SignalConnection connect(void* object, const char* signal, std::move_only_function<Signature> function) {
  using Handler = detail::SignalHandler<Signature>;
  const auto drop = [](void* handler, GClosure*) { delete static_cast<Handler*>(handler); };
  return {object, g_signal_connect_data(object, signal, reinterpret_cast<GCallback>(base::c_callback<&Handler::call>),
                                        new Handler{std::move(function)}, drop, GConnectFlags{})};
}

}  // namespace glib_support
