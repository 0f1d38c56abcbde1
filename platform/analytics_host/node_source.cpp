// A stream for each rate. There is no session manager, so the host links each stream to the node itself.
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <list>
#include <spa/param/audio/format-utils.h>
#include <sys/inotify.h>

#include "base/c_function.h"
#include "base/file_descriptor.h"
#include "platform/analytics_host/sources.h"

namespace platform::analytics_host {

namespace {

using base::c_function;
using base::Owned;

// Without PW_STREAM_FLAG_RT_PROCESS its buffers arrive on the main loop, like everything else here.
class Stream {
 public:
  Stream(pw_core* core, Rack& rack, unsigned rate)
      : rack_(rack), rate_(rate), name_("analytics-" + std::to_string(rate)) {
    static constexpr pw_stream_events events{.version = PW_VERSION_STREAM_EVENTS,
                                             .process = c_function<&Stream::on_process>};
    stream_.reset(pw_stream_new(core, name_.c_str(),
                                pw_properties_new(PW_KEY_NODE_NAME, name_.c_str(), PW_KEY_MEDIA_TYPE, "Audio",
                                                  "adapter.auto-port-config", "{ mode = dsp }", nullptr)));
    pw_stream_add_listener(stream_.get(), &listener_, &events, this);

    alignas(8) std::byte room[1024];
    spa_pod_builder builder;
    spa_pod_builder_init(&builder, room, sizeof room);
    spa_audio_info_raw raw = mono_format(rate).raw;
    const spa_pod* format = spa_format_audio_raw_build(&builder, SPA_PARAM_EnumFormat, &raw);
    pw_stream_connect(stream_.get(), PW_DIRECTION_INPUT, PW_ID_ANY, PW_STREAM_FLAG_MAP_BUFFERS, &format, 1);
  }

  const std::string& name() const { return name_; }

  std::string port;  // its id, once it is announced
  Owned<pw_proxy, pw_proxy_destroy> link;

 private:
  void on_process() {
    while (pw_buffer* buffer = pw_stream_dequeue_buffer(stream_.get())) {
      rack_.feed(rate_, buffer->buffer);
      pw_stream_queue_buffer(stream_.get(), buffer);
    }
  }

  Rack& rack_;
  unsigned rate_;
  std::string name_;
  spa_hook listener_{};
  Owned<pw_stream, pw_stream_destroy> stream_;
};

class Listener {
 public:
  Listener(Rack& rack, std::string node, std::string folder)
      : rack_(rack), node_(std::move(node)), folder_(std::move(folder)) {}

  int run() {
    pw_loop* loop = pw_main_loop_get_loop(loop_.get());
    for (const int number : {SIGTERM, SIGINT}) pw_loop_add_signal(loop, number, c_function<&Listener::on_signal>, this);
    if (!folder_.empty()) {
      if (inotify_add_watch(changes_.get(), folder_.c_str(), IN_CLOSE_WRITE | IN_MOVED_TO) < 0)
        return fail(folder_.c_str());
      pw_loop_add_io(loop, changes_.get(), SPA_IO_IN, false, c_function<&Listener::on_parameters>, this);
      on_parameters(changes_.get(), 0);
    }

    context_.reset(pw_context_new(loop, pw_properties_new("support.dbus", "false", nullptr), 0));
    if (context_) core_.reset(pw_context_connect(context_.get(), nullptr, 0));
    if (!core_) return fail("PipeWire");
    static constexpr pw_core_events core_events{.version = PW_VERSION_CORE_EVENTS,
                                                .error = c_function<&Listener::on_error>};
    pw_proxy_add_object_listener(reinterpret_cast<pw_proxy*>(core_.get()), &core_listener_, &core_events, this);
    static constexpr pw_registry_events registry_events{.version = PW_VERSION_REGISTRY_EVENTS,
                                                        .global = c_function<&Listener::on_global>};
    registry_.reset(reinterpret_cast<pw_proxy*>(pw_core_get_registry(core_.get(), PW_VERSION_REGISTRY, 0)));
    pw_proxy_add_object_listener(registry_.get(), &registry_listener_, &registry_events, this);
    for (const unsigned rate : rack_.rates()) streams_.emplace_back(core_.get(), rack_, rate);

    pw_main_loop_run(loop_.get());
    return status_;
  }

 private:
  static int fail(const char* what) {
    std::perror(what);
    return 1;
  }

  void on_signal(int) { pw_main_loop_quit(loop_.get()); }

  void on_error(uint32_t, int, int, const char* message) {
    std::fprintf(stderr, "PipeWire: %s\n", message);
    status_ = 1;
    pw_main_loop_quit(loop_.get());
  }

  void on_parameters(int fd, uint32_t) {
    for (char notices[4096]; read(fd, notices, sizeof notices) > 0;) {
    }
    std::error_code error;
    for (const auto& file : std::set<std::filesystem::path>(std::filesystem::directory_iterator(folder_, error), {})) {
      if (file.extension() != ".json") continue;
      if (const auto parameters = jansson_support::parse_file(file))
        rack_.set_params(parameters->get());
      else
        std::fprintf(stderr, "%s: %s\n", file.c_str(), parameters.error().text);
    }
  }

  // A node is announced before its ports.
  void on_global(uint32_t id, uint32_t, const char* type, uint32_t, const spa_dict* properties) {
    const auto property = [&](const char* key) {
      const char* value = properties ? spa_dict_lookup(properties, key) : nullptr;
      return std::string(value ? value : "");
    };
    if (spa_streq(type, PW_TYPE_INTERFACE_Node)) node_names_[std::to_string(id)] = property(PW_KEY_NODE_NAME);
    if (!spa_streq(type, PW_TYPE_INTERFACE_Port)) return;
    const std::string& node = node_names_[property(PW_KEY_NODE_ID)];
    const bool is_input = property(PW_KEY_PORT_DIRECTION) == "in";
    if (node == node_ && !is_input) source_port_ = std::to_string(id);
    for (Stream& stream : streams_) {
      if (node == stream.name() && is_input) stream.port = std::to_string(id);
      if (!stream.link && !stream.port.empty() && !source_port_.empty()) link(stream);
    }
  }

  void link(Stream& stream) {
    const spa_dict_item items[] = {{PW_KEY_LINK_OUTPUT_PORT, source_port_.c_str()},
                                   {PW_KEY_LINK_INPUT_PORT, stream.port.c_str()}};
    const spa_dict properties{0, std::size(items), items};
    stream.link.reset(static_cast<pw_proxy*>(
        pw_core_create_object(core_.get(), "link-factory", PW_TYPE_INTERFACE_Link, PW_VERSION_LINK, &properties, 0)));
  }

  Rack& rack_;
  const std::string node_, folder_;
  base::FileDescriptor changes_{inotify_init1(IN_NONBLOCK | IN_CLOEXEC)};
  spa_hook core_listener_{}, registry_listener_{};
  Owned<pw_main_loop, pw_main_loop_destroy> loop_{pw_main_loop_new(nullptr)};
  Owned<pw_context, pw_context_destroy> context_;
  Owned<pw_core, pw_core_disconnect> core_;
  Owned<pw_proxy, pw_proxy_destroy> registry_;
  std::list<Stream> streams_;
  Items node_names_;  // by their ids, which PipeWire uses again
  std::string source_port_;
  int status_ = 0;
};

}  // namespace

int listen_to_node(Rack& rack, const std::string& node, const std::string& parameter_folder) {
  return Listener(rack, node, parameter_folder).run();
}

}  // namespace platform::analytics_host
