#include "dovedez/dbus/com.h"

namespace dovedez::dbus::com {

namespace {

using bus_binding::at_once;
using bus_binding::Value;
using bus_binding::Values;

constexpr std::string_view log_target = "dovedez::dbus::com";
constexpr const char* interface_name = "com.dizo.Zeva1.Com";

constexpr std::string_view click_documentation = R"(Signal is emitted whenever a button is pressed. Can be one of:
- "mute"
- "vol_up"
- "vol_down"
- "ch1"
- "ch2"
- "ch3")";

}  // namespace

ComInterface::ComInterface(bus_binding::Connection& connection, zidid::Zidid& zidid)
    : led_changes_(connection.runtime().executor(), 16),
      requests_(connection.runtime().executor(), 8),
      object_(connection, interface(zidid)) {}

bus_binding::Interface ComInterface::interface(zidid::Zidid& zidid) {
  return {
      .name = interface_name,
      .path = "/com/dizo/Zeva1/Com",
      .methods = {{.name = "SetLedMute",
                   .in = {{"state", "b"}},
                   .run = [this](const Values& in) { return announced(set_led_mute(in[0]), "LedMute", in[0]); },
                   .documentation = "true if mute led should be turned on."},
                  {.name = "SetLedCh",
                   .in = {{"ch", "u"}},
                   .run = [this](const Values& in) { return announced(set_led_ch(in[0]), "LedCh", in[0]); },
                   .documentation = "Which channel led to turn on. 0, 1, 2 or 3, where 0 means none."}},
      .signals = {{"SingleClickedButton", {"msg", "s"}, click_documentation}},
      .properties = {{.name = "LedMute",
                      .type = "b",
                      .get = [this] { return at_once<Value>(led_mute_); },
                      .set = [this](const Value& value) { return at_once(set_led_mute(value)); },
                      .documentation = "true if mute led is lit."},
                     {.name = "LedCh",
                      .type = "u",
                      .get = [this] { return at_once<Value>(std::uint32_t(led_ch_)); },
                      .set = [this](const Value& value) { return at_once(set_led_ch(value)); },
                      .documentation = "Which channel is lit. 0, 1, 2 or 3, where 0 means none."}},
      .guard = zidid.guard(interface_name, log_target),
  };
}

bus_binding::Result<> ComInterface::set_led_mute(const Value& state) {
  led_mute_ = std::get<bool>(state);
  send_mute();
  return {};
}

bus_binding::Result<> ComInterface::set_led_ch(const Value& channel) {
  const auto number = std::get<std::uint32_t>(channel);
  if (number > 3) return bus_binding::failure(SD_BUS_ERROR_INVALID_ARGS, "invalid integer, not one of 0, 1, 2, 3");
  led_ch_ = number;
  send_channel();
  return {};
}

Task<bus_binding::Result<Values>> ComInterface::announced(bus_binding::Result<> set, const char* property,
                                                          const Value& value) {
  if (!set) co_return std::unexpected(set.error());
  object_.announce(property, value, log_target);
  co_return Values();
}

void ComInterface::send_mute() {
  if (!led_changes_.send(led_change::Mute{led_mute_}))
    log::warn(log_target, "Wanted to send mute led state, but no one would listen.");
}

void ComInterface::send_channel() {
  if (!led_changes_.send(led_change::Channel{led_ch_}))
    log::warn(log_target, "Wanted to send channel led state, but no one would listen.");
}

Task<> ComInterface::service_task() {
  for (;;) {
    auto request = co_await requests_.receive();
    if (!request) co_return;
    if (const auto* click = std::get_if<SingleClickedButton>(&*request)) {
      object_.emit("SingleClickedButton", "s", row_of(click->button).name);
      continue;
    }
    LedReceiver receiver = led_changes_.subscribe();
    send_channel();
    send_mute();
    if (!std::get<Subscribe>(*request).reply.send(std::move(receiver)))
      log::error(log_target, "Could not respond on subscription request");
  }
}

}  // namespace dovedez::dbus::com
