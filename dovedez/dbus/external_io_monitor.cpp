#include "dovedez/dbus/vodede.h"

namespace dovedez::dbus::vodede {

namespace {

using bus_binding::Values;
using Answer = Task<bus_binding::Result<Values>>;

Answer for_port(const Values& in, Values answer) {
  const bus_binding::Result<> ours = check_port_index(std::get<std::int32_t>(in[0]));
  if (!ours) co_return std::unexpected(ours.error());
  co_return answer;
}

Answer not_supported(const char* message) { co_return bus_binding::failure(SD_BUS_ERROR_NOT_SUPPORTED, message); }

Answer set_io_mode(const Values& in) {
  if (std::get<std::string>(in[3]) != "in" || std::get<std::int32_t>(in[2]) != 0)
    return not_supported(R"(port supports only modes: "in" and active_low: 0)");
  return for_port(in, {});
}

}  // namespace

bus_binding::Result<> check_port_index(std::int32_t index) {
  if (std::ranges::count(buttons, index, &ButtonRow::port_index) > 0) return {};
  return bus_binding::failure(SD_BUS_ERROR_FAILED, fmt::format("{} not a valid volume controller port", index));
}

bus_binding::Interface external_io_monitor_interface() {
  const bus_binding::Argument port{"port_index", "i"}, any_port{"_port_index", "i"}, text{"", "s"};
  const auto answers = [](Values answer) { return [answer](const Values& in) { return for_port(in, answer); }; };
  const auto refuses = [](const char* message) { return [message](const Values&) { return not_supported(message); }; };
  return {
      .name = "com.dizo.ExternalIOMonitor",
      .path = "/com/dizo/Zeva1/ExternalIOMonitor",
      .methods =
          {
              {"GetIOPortStatus", {port}, {text}, answers({"enabled"})},
              {"SetIOMode", {port, {"_output", "i"}, {"active_low", "i"}, {"mode", "s"}}, {}, set_io_mode},
              {"GetIOState", {port}, {text}, answers({"open"})},
              {"SetIOName",
               {any_port, {"_name", "s"}},
               {},
               refuses("port is readonly and does not support changing name")},
              {"SetSupervisedThresholds", {any_port, {"_thresholds", "a(suu)"}}, {}, refuses("not a supervised port")},
              {"GetSupervisedLevel", {port}, {{"", "b"}, {"", "i"}}, answers({false, -1})},
          },
      .signals = {{"IOStateChanged", {"states", "a(isi)"}}},
  };
}

}  // namespace dovedez::dbus::vodede
