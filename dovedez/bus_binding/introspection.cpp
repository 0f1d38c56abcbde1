#include <algorithm>
#include <ranges>

#include "dovedez/bus_binding/interface.h"

namespace dovedez::bus_binding {

namespace {

constexpr std::string_view head = R"(<!DOCTYPE node PUBLIC "-//freedesktop//DTD D-BUS Object Introspection 1.0//EN"
 "http://www.freedesktop.org/standards/dbus/1.0/introspect.dtd">
<node>
)";

constexpr std::string_view standard_interfaces = R"(  <interface name="org.freedesktop.DBus.Introspectable">
    <method name="Introspect">
      <arg type="s" direction="out"/>
    </method>
  </interface>
  <interface name="org.freedesktop.DBus.Peer">
    <method name="Ping"/>
    <method name="GetMachineId">
      <arg type="s" direction="out"/>
    </method>
  </interface>
  <interface name="org.freedesktop.DBus.Properties">
    <method name="Get">
      <arg name="interface_name" type="s" direction="in"/>
      <arg name="property_name" type="s" direction="in"/>
      <arg type="v" direction="out"/>
    </method>
    <method name="Set">
      <arg name="interface_name" type="s" direction="in"/>
      <arg name="property_name" type="s" direction="in"/>
      <arg name="value" type="v" direction="in"/>
    </method>
    <method name="GetAll">
      <arg name="interface_name" type="s" direction="in"/>
      <arg type="a{sv}" direction="out"/>
    </method>
    <signal name="PropertiesChanged">
      <arg name="interface_name" type="s"/>
      <arg name="changed_properties" type="a{sv}"/>
      <arg name="invalidated_properties" type="as"/>
    </signal>
  </interface>
)";

std::string comment(std::string_view documentation) {
  if (documentation.empty()) return "";
  std::string text = "    <!--\n";
  for (const auto line : std::views::split(documentation, '\n'))
    text += line.empty() ? "\n" : fmt::format("     {}\n", std::string_view(line.begin(), line.end()));
  return text + "     -->\n";
}

std::string element(const Argument& argument, std::string_view direction = "") {
  const auto attribute = [](std::string_view key, std::string_view value) {
    return value.empty() ? "" : fmt::format(" {}=\"{}\"", key, value);
  };
  return fmt::format("      <arg{}{}{}/>\n", attribute("name", argument.name), attribute("type", argument.type),
                     attribute("direction", direction));
}

}  // namespace

std::string introspect(const Interface& interface) {
  std::string xml = fmt::format("{}  <interface name=\"{}\">\n", head, interface.name);
  for (const Method& method : interface.methods) {
    xml += fmt::format("{}    <method name=\"{}\">\n", comment(method.documentation), method.name);
    for (const Argument& argument : method.in) xml += element(argument, "in");
    for (const Argument& argument : method.out) xml += element(argument, "out");
    xml += "    </method>\n";
  }
  for (const Signal& signal : interface.signals)
    xml += fmt::format("{}    <signal name=\"{}\">\n{}    </signal>\n", comment(signal.documentation), signal.name,
                       element(signal.argument));

  std::vector<const Property*> by_name;
  for (const Property& property : interface.properties) by_name.push_back(&property);
  std::ranges::sort(by_name, {}, [](const Property* property) { return std::string_view(property->name); });
  for (const Property* property : by_name)
    xml += fmt::format("{}    <property name=\"{}\" type=\"{}\" access=\"{}\"/>\n", comment(property->documentation),
                       property->name, property->type, property->set ? "readwrite" : "read");
  return fmt::format("{}  </interface>\n{}</node>\n", xml, standard_interfaces);
}

}  // namespace dovedez::bus_binding
