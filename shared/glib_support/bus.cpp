#include "glib_support/bus.h"

namespace glib_support {

namespace {

struct Waiting {
  Object<GCancellable> cancellable;
  std::move_only_function<void(Result<Body>)> done;
};

void finish(GObject* bus, GAsyncResult* result, void* data) noexcept {
  const std::unique_ptr<Waiting> waiting(static_cast<Waiting*>(data));
  ErrorOut error;
  Body reply;
  reply.values.reset(g_dbus_connection_call_with_unix_fd_list_finish(G_DBUS_CONNECTION(bus),
                                                                     base::out(reply.descriptors), result, error));
  if (g_cancellable_is_cancelled(waiting->cancellable.get())) return;
  if (!reply.values) return waiting->done(error.take());
  waiting->done(std::move(reply));
}

int milliseconds(const Method& method) { return std::clamp<std::int64_t>(method.timeout.count(), -1, G_MAXINT); }

const GVariantType* variant_type(const char* type) { return type ? G_VARIANT_TYPE(type) : nullptr; }

}  // namespace

Result<Object<GDBusConnection>> system_bus() {
  ErrorOut error;
  Object<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, error));
  if (!bus) return error.take();
  return bus;
}

Result<Object<GDBusConnection>> private_bus(GBusType type, GCancellable* cancellable) {
  ErrorOut error;
  const Text address(g_dbus_address_get_for_bus_sync(type, cancellable, error));
  if (!address) return error.take();
  constexpr auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                              G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
  Object<GDBusConnection> bus(
      g_dbus_connection_new_for_address_sync(address.get(), flags, nullptr, cancellable, error));
  if (!bus) return error.take();
  return bus;
}

std::string remote_error_name(const Error& error) {
  const GError view{error.domain, error.code, const_cast<char*>(error.message.c_str())};
  const Text name(g_dbus_error_get_remote_error(&view));
  return name ? name.get() : "";
}

void PendingCall::end(GCancellable* cancellable) {
  g_cancellable_cancel(cancellable);
  g_object_unref(cancellable);
}

Result<Body> call_with_body(GDBusConnection* bus, const Method& method, const Body& arguments, const char* reply_type) {
  ErrorOut error;
  Body reply;
  reply.values.reset(g_dbus_connection_call_with_unix_fd_list_sync(
      bus, method.service, method.path, method.interface, method.name, arguments.values.get(), variant_type(reply_type),
      G_DBUS_CALL_FLAGS_NONE, milliseconds(method), arguments.descriptors.get(), base::out(reply.descriptors),
      method.cancellable, error));
  if (!reply.values) return error.take();
  return reply;
}

PendingCall begin_call_with_body(GDBusConnection* bus, const Method& method, const Body& arguments,
                                 const char* reply_type, std::move_only_function<void(Result<Body>)> done) {
  GCancellable* const cancellable = g_cancellable_new();
  g_dbus_connection_call_with_unix_fd_list(bus, method.service, method.path, method.interface, method.name,
                                           arguments.values.get(), variant_type(reply_type), G_DBUS_CALL_FLAGS_NONE,
                                           milliseconds(method), arguments.descriptors.get(), cancellable, finish,
                                           new Waiting{share(cancellable), std::move(done)});
  return PendingCall(cancellable);
}

Error missing_descriptor() { return {G_IO_ERROR, G_IO_ERROR_INVALID_DATA, "The reply lacks a descriptor"}; }

}  // namespace glib_support
