#include "zoa-edge-replicate/device/mix_desk.h"

#include <algorithm>
#include <fmt/format.h>

#include "glib_support/log.h"
#include "jansson_support/jansson_support.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;
using jansson_support::Json;
using jansson_support::member;

namespace {

constexpr const char* player_sources[] = {"mainMusicPlayer", "announcementPlayer", "adPlayer", "fallbackPlayer"};

Method desk_method(const char* name, const char* interface = "com.dizo.MixDesk") {
  return {"com.dizo.MixDesk", "/com/dizo/MixDesk", interface, name};
}

// Null after a log line, like `parse_answer`.
Object<GDBusConnection> connect_to_bus() {
  auto bus = system_bus();
  if (bus) return std::move(*bus);
  log_error("Could not establish dbus connection: {}", bus.error().message);
  return nullptr;
}

Json parse_answer(const std::string& text) {
  auto answer = jansson_support::parse(text);
  if (answer) return std::move(*answer);
  log_error("Failed to parse response from MixDesk call: {}", answer.error().text);
  return nullptr;
}

void log_any_error(const std::string& answer_text) {
  const Json answer = parse_answer(answer_text);
  if (const json_t* const error = json_object_get(answer.get(), "error")) {
    log_error("Got error from MixDesk call: {}", jansson_support::dump(error, JSON_ENCODE_ANY));
  }
}

void take_ownership() {
  const auto bus = connect_to_bus();
  if (!bus) return;
  const auto answer = call<std::string>(bus.get(), desk_method("TakeOwnership"), "{}");
  if (!answer) return log_error("Failed to TakeOwnership source ({})", answer.error().message);
  log_any_error(*answer);
}

bool change_registration(const char* source, bool registers) {
  const auto bus = connect_to_bus();
  if (!bus) return false;
  const std::string argument = registers ? fmt::format(R"({{"Name":"{}", "Owner":"trackvault"}})", source)
                                         : fmt::format(R"({{"Name":"{}"}})", source);
  const Method method = desk_method(registers ? "Register" : "Unregister", "com.dizo.MixDesk.Application");
  const auto text = call<std::string>(bus.get(), method, argument);
  if (!text) {
    log_error("Failed to {}register source ({}): {}", registers ? "" : "un", source, text.error().message);
    return false;
  }
  const Json answer = parse_answer(*text);
  if (!answer) return false;
  const auto error = member<std::string>(answer.get(), "error");
  if (!error || *error == "Failed to unregister source.") return true;  // it wasn't registered
  log_error("Got error from MixDesk call: {}", *error);
  return false;
}

}  // namespace

model::Outcome change_source_registrations(Sources change) {
  const bool registers = change == Sources::Register;
  if (registers) take_ownership();
  if (std::ranges::all_of(player_sources, [&](const char* name) { return change_registration(name, registers); })) {
    return {};
  }
  log_error("Failed to {}register source. Aborting, some sources are still registered.", registers ? "" : "un");
  return std::unexpected(registers ? model::ErrorReason::RegisterSource : model::ErrorReason::UnregisterSource);
}

std::expected<std::string, std::string> mix_desk_owner() {
  const auto bus = connect_to_bus();
  if (!bus) return std::unexpected("Could not establish dbus connection");
  const auto text = call<std::string>(bus.get(), desk_method("GetDeviceInfo"), "{}");
  if (!text) {
    log_error("Failed to GetDeviceInfo: {}", text.error().message);
    return std::unexpected("Failed to get device info from MixDesk");
  }
  const Json answer = parse_answer(*text);
  if (!answer) return std::unexpected("Failed to parse response from MixDesk");
  if (const auto error = member<std::string>(answer.get(), "error")) {
    log_error("Got error from MixDesk call: {}", *error);
    return std::unexpected("Got error from MixDesk");
  }
  return member<std::string>(answer.get(), "Manager").value_or("");
}

PendingCall remove_ownership_async() {
  const auto bus = connect_to_bus();
  if (!bus) return {};
  const auto answered = [](const Result<std::string>& answer) {
    if (!answer) return log_error("Failed to call RemoveOwnership: {}", answer.error().message);
    log_any_error(*answer);
  };
  return begin_call<std::string>(bus.get(), desk_method("RemoveOwnership"), answered, "{}");
}

}  // namespace zoa_edge_replicate::device
