#include "zoa-edge-replicate/server/request_stream.h"

#include <utility>

namespace zoa_edge_replicate::server {

using namespace glib_support;

namespace {

// The connection's end closes the socket.
struct Input {
  std::string begin;
  Object<GSocketConnection> connection;

  GSocket* socket() const { return g_socket_connection_get_socket(connection.get()); }
};

struct Instance {
  GInputStream parent;
  Input* input;
};

Input& input_of(void* stream) { return *static_cast<Instance*>(stream)->input; }

gssize read(GPollableInputStream* stream, void* buffer, gsize size, GError** error) noexcept {
  Input& input = input_of(stream);
  if (input.begin.empty()) {
    return g_socket_receive_with_blocking(input.socket(), static_cast<char*>(buffer), size, false, nullptr, error);
  }
  const std::size_t copied = input.begin.copy(static_cast<char*>(buffer), size);
  input.begin.erase(0, copied);
  return static_cast<gssize>(copied);
}

gboolean is_readable(GPollableInputStream* stream) noexcept {
  const Input& input = input_of(stream);
  return !input.begin.empty() || g_socket_condition_check(input.socket(), G_IO_IN);
}

GSource* create_source(GPollableInputStream* stream, GCancellable* cancellable) noexcept {
  const Input& input = input_of(stream);
  const base::Owned<GSource, g_source_unref> ready(
      input.begin.empty() ? g_socket_create_source(input.socket(), G_IO_IN, cancellable) : g_timeout_source_new(0));
  return g_pollable_source_new_full(stream, ready.get(), cancellable);
}

void finalize(GObject* stream) noexcept {
  delete &input_of(stream);
  G_OBJECT_CLASS(g_type_class_peek(G_TYPE_INPUT_STREAM))->finalize(stream);
}

GType input_type() {
  static const GType type = [] {
    const GType made = g_type_register_static_simple(
        G_TYPE_INPUT_STREAM, "RequestInputStream", sizeof(GInputStreamClass),
        [](void* stream_class, void*) { G_OBJECT_CLASS(stream_class)->finalize = finalize; }, sizeof(Instance), nullptr,
        {});
    const GInterfaceInfo pollable{[](void* interface, void*) {
                                    auto* const methods = static_cast<GPollableInputStreamInterface*>(interface);
                                    methods->read_nonblocking = read;
                                    methods->is_readable = is_readable;
                                    methods->create_source = create_source;
                                  },
                                  nullptr, nullptr};
    g_type_add_interface_static(made, G_TYPE_POLLABLE_INPUT_STREAM, &pollable);
    return made;
  }();
  return type;
}

}  // namespace

Object<GIOStream> make_request_stream(GSocket* connection, std::string begin) {
  Object<GSocketConnection> streams(g_socket_connection_factory_create_connection(connection));
  GOutputStream* const output = g_io_stream_get_output_stream(G_IO_STREAM(streams.get()));
  const Object<GInputStream> input(static_cast<GInputStream*>(g_object_new(input_type(), nullptr)));
  reinterpret_cast<Instance*>(input.get())->input = new Input{std::move(begin), std::move(streams)};
  return Object<GIOStream>(g_simple_io_stream_new(input.get(), output));
}

}  // namespace zoa_edge_replicate::server
