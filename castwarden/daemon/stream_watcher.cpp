#include "castwarden/daemon/stream_watcher.h"

#include <cstring>

#include "castwarden/model/routing_json.h"
#include "castwarden/wirenames/tables.h"
#include "glib_support/log.h"

namespace castwarden {

using glib_support::log_error, glib_support::log_info, glib_support::log_warning;

namespace {

std::expected<const char*, const char*> text_of(sd_bus_message* signal) {
  const char* text;
  const int result = sd_bus_message_read(signal, "s", &text);
  if (result <= 0) return std::unexpected(std::strerror(result < 0 ? -result : ENXIO));
  return text;
}

}  // namespace

StreamWatcher::StreamWatcher(sd_bus* bus, Controller& controller, MixDeskHandler& mixdesk, SipHandler::Times times)
    : bus_(bus), controller_(controller), mixdesk_(mixdesk), sip_(sip_service_on(bus), times) {
  log_info("Initializing Netrecv Handler");
}

StreamWatcher::~StreamWatcher() { log_info("Tearing down Netrecv Handler"); }

bool StreamWatcher::subscribe(glib_support::Function on_replaced) {
  struct Subscription {
    sd_bus_support::Signal signal;
    void (StreamWatcher::*handler)(sd_bus_message*);
  };
  constexpr const char *path = "/com/dizo/MixDesk", *netsend = "com.dizo.MixDesk.Netsend";
  constexpr Subscription subscriptions[]{
      {{mixdesk_service, nullptr, "com.dizo.MixDesk.Netrecv", "StatusUpdate"}, &StreamWatcher::on_status_update},
      {{mixdesk_service, path, netsend, "Create"}, &StreamWatcher::on_create},
      {{mixdesk_service, path, netsend, "Remove"}, &StreamWatcher::on_remove}};
  for (const auto& [signal, handler] : subscriptions) {
    auto match = sd_bus_support::OwnerMatch::add(bus_, signal, std::bind_front(handler, this));
    if (!match) {
      log_error("Failed to match {} signal.", signal.member);
      return false;
    }
    matches_.push_back(std::move(*match));
  }
  matches_.front()->on_replaced(std::move(on_replaced));
  return true;
}

void StreamWatcher::follow_configuration() {
  const bool connected = follow_sip_source();
  // Or a page that ended meanwhile would stay active, and the device busy.
  const bool catches_up = controller_.configuration().enabled && std::exchange(ignored_reports_, false);
  if (!connected && !catches_up) return;
  if (const auto report = mixdesk_.receive_status()) apply_status(report->c_str());
}

bool StreamWatcher::follow_sip_source() {
  const SourceConfig* const source = controller_.configuration().first_of(sip_family);
  const std::string id = source ? source->id : "";
  if (std::exchange(sip_id_, id) == id) return false;
  log_info("{} connection to sipd", source ? "Got" : "Lost");
  if (!source) sip_.forget();
  return source != nullptr;
}

void StreamWatcher::on_create(sd_bus_message* signal) {
  controller_.on_send_stream_created(text_of(signal).value_or(""));
}

void StreamWatcher::on_remove(sd_bus_message* signal) {
  const auto id = text_of(signal);
  if (!id) return log_error("Failed to read dbus message: {}", id.error());
  controller_.on_send_stream_removed(*id);
}

void StreamWatcher::on_status_update(sd_bus_message* signal) {
  if (!controller_.configuration().enabled) {
    ignored_reports_ = true;
    return;
  }
  const auto report = text_of(signal);
  if (!report) return log_warning("Failed to read dbus message for StatusUpdate: {}", report.error());
  apply_status(*report);
}

void StreamWatcher::apply_status(const char* report) {
  const auto parsed = jansson_support::parse(report);
  json_t* const streams = parsed ? json_object_get(parsed->get(), receiver_id) : nullptr;
  if (!streams) return log_warning("Received malformed status notification: {}.", report);
  if (const json_t* const error = json_object_get(streams, "error"))
    return log_info("Ignoring error: {}", jansson_support::dump(error, JSON_ENCODE_ANY));

  const char* id;
  json_t* stream;
  json_object_foreach(streams, id, stream) {
    if (std::strcmp(id, "ConnectionType") == 0) continue;
    if (const auto state = read_source_state(stream)) controller_.on_source_state(id, *state);
  }
  if (!sip_id_ || sip_id_->empty()) return;
  if (const json_t* const sip = json_object_get(streams, sip_id_->c_str())) apply_sip_status(sip);
}

void StreamWatcher::apply_sip_status(const json_t* stream) {
  const json_t* const status = json_object_get(stream, "Status");
  if (!status) return log_warning("No Status parameter in audio source");
  if (!json_is_string(status)) return log_error("Status parameter not a json string.");
  if (jansson_support::read<std::string_view>(status) == wirenames::text_of(wirenames::StreamState::Paused))
    sip_.set_busy();
  else
    sip_.set_available();
}

}  // namespace castwarden
