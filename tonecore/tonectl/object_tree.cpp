#include "tonecore/tonectl/object_tree.h"

#include <cstring>
#include <fmt/format.h>

#include "jansson_support/bus_text.h"
#include "tonecore/common/messages.h"

namespace tonecore::tonectl {
namespace {

using namespace jansson_support;

constexpr const char* base_path = "/com/dizo/tonectl";

Answer carry_out(Query* query, const Context& context, json_t* request) { return query(context, request); }

Answer carry_out(Command* command, const Context& context, json_t* request) {
  if (const da_error error = command(context, request)) return std::unexpected(error);
  return object();
}

int refuse(sd_bus_error* error, da_error code) {
  const char* name = code == DA_ERROR_INVALID_ARGUMENT ? SD_BUS_ERROR_INVALID_ARGS
                     : code == DA_ERROR_NOT_SUPPORTED  ? SD_BUS_ERROR_NOT_SUPPORTED
                                                       : SD_BUS_ERROR_FAILED;
  return sd_bus_error_set_const(error, name, error_text(code));
}

int reply(sd_bus_message* call, const Answer& answer, sd_bus_error* error) {
  if (!answer) return refuse(error, answer.error());
  const std::string text = dump_for_bus(answer->get(), JSON_COMPACT);
  if (text.empty()) {
    syslog(LOG_ERR, "Returning success from API call with erroneous response");
    return refuse(error, DA_ERROR_INTERNAL);
  }
  return sd_bus_reply_method_return(call, "s", text.c_str());
}

template <auto method>
int on_call(sd_bus_message* call, void* user_data, sd_bus_error* error) noexcept {
  const auto& [context, interface] = *static_cast<const ObjectTree::Endpoint*>(user_data);
  const char* text = nullptr;
  if (sd_bus_message_read(call, "s", &text) <= 0) return refuse(error, DA_ERROR_INVALID_ARGUMENT);
  const auto request = parse(text);
  if (!request) return refuse(error, DA_ERROR_INVALID_ARGUMENT);
  return reply(call, carry_out(interface.*method, context, request->get()), error);
}

// Each is a table of its own; an interface is the union of those that it has.
struct Method {
  bool (*is_in)(const Interface&);
  sd_bus_vtable vtable[3];
};

template <auto method>
Method method_named(const char* name) {
  return {[](const Interface& interface) { return interface.*method != nullptr; },
          {SD_BUS_VTABLE_START(0), SD_BUS_METHOD(name, "s", "s", on_call<method>, SD_BUS_VTABLE_UNPRIVILEGED),
           SD_BUS_VTABLE_END}};
}

const Method methods[]{method_named<&Interface::add>("Add"), method_named<&Interface::remove>("Remove"),
                       method_named<&Interface::set>("Set"), method_named<&Interface::get>("Get"),
                       method_named<&Interface::capabilities>("Capabilities")};

// Calls `publish` with the number and the path of each of a kind.
bool for_each_child(const std::string& parent, const char* kind, std::size_t count, auto publish) {
  for (int number = 0; std::cmp_less(number, count); ++number) {
    if (!publish(number, fmt::format("{}/{}/{}", parent, kind, number))) return false;
  }
  return true;
}

}  // namespace

bool ObjectTree::publish(sd_bus* bus) {
  bus_ = bus;
  const da_port base = da_port_base();
  const da_capabilities* product = handshake(base);
  if (!product) return false;
  if (!add_interfaces(base, *product, base_path)) {
    syslog(LOG_ERR, "Failed to add base functionality for base path '%s'", base_path);
    return false;
  }
  return for_each_child(base_path, "Device", product->devices,
                        [&](int device, const auto& path) { return publish_device(da_port_device(device), path); });
}

bool ObjectTree::publish_device(const da_port& port, const std::string& path) {
  const da_capabilities* device = publish_port(port, path);
  if (!device) return false;
  devices_.push_back({device->outputs, device->inputs});
  const auto publish_all = [&](const char* kind, int direction, std::size_t count) {
    return for_each_child(path, kind, count, [&](int number, const auto& io_path) {
      return publish_io(da_port_device_direction(port.device, direction, number), io_path);
    });
  };
  return publish_all("Output", DA_DIRECTION_OUTPUT, device->outputs) &&
         publish_all("Input", DA_DIRECTION_INPUT, device->inputs);
}

bool ObjectTree::publish_io(const da_port& port, const std::string& path) {
  const da_capabilities* io = publish_port(port, path);
  return io && for_each_child(path, "Channel", io->channels, [&](int number, const auto& channel_path) {
           da_port channel = port;
           channel.channel = number;
           return publish_port(channel, channel_path) != nullptr;
         });
}

const da_capabilities* ObjectTree::publish_port(const da_port& port, const std::string& path) {
  const da_capabilities* capabilities = handshake(port);
  return capabilities && add_interfaces(port, *capabilities, path) ? capabilities : nullptr;
}

const da_capabilities* ObjectTree::handshake(const da_port& port) {
  da_capabilities& capabilities = capabilities_.emplace_back(da_capabilities{.api_version = DA_API_VERSION});
  const da_error error = da_api_handshake(&port, &capabilities);
  if (error) syslog(LOG_ERR, "Failed to handshake tonecore (error: '%s', code: %d)", error_text(error), error);
  return error ? nullptr : &capabilities;
}

bool ObjectTree::add_interfaces(const da_port& port, const da_capabilities& capabilities, const std::string& path) {
  for (const Interface& interface : interfaces()) {
    const bool is_base = interface.api == base_interface;
    if (!is_base && !capabilities.supported[interface.api]) continue;
    Endpoint& endpoint = endpoints_.emplace_back(Endpoint{{port, capabilities, interface.api}, interface});
    const std::string name = is_base ? bus_name : fmt::format("{}.{}", bus_name, short_name(interface.api));
    for (const Method& method : methods) {
      if (!method.is_in(interface)) continue;
      const int added = sd_bus_add_object_vtable(bus_, base::out(methods_.emplace_back()), path.c_str(), name.c_str(),
                                                 method.vtable, &endpoint);
      if (added >= 0) continue;
      syslog(LOG_ERR, "Failed to add vtable (error: '%s', code: %d)", std::strerror(-added), added);
      return false;
    }
  }
  return true;
}

}  // namespace tonecore::tonectl
