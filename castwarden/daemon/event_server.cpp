#include "castwarden/daemon/event_server.h"

#include <algorithm>

#include "base/c_function.h"
#include "glib_support/error.h"
#include "glib_support/log.h"

namespace castwarden {

using glib_support::log_warning;

namespace {

void set_state(Event* event, const char* state) { event_set_value(event, "State", state); }

}  // namespace

EventServer::EventServer() : producer_(event_producer_new("CastWarden")) {}

EventServer::~EventServer() { follow({}); }

void EventServer::follow(std::span<const SourceConfig> sources) {
  if (!producer_) return;
  std::erase_if(entries_, [&](const auto& entry) {
    const bool gone = std::ranges::count(sources, entry.first, &SourceConfig::public_id) == 0;
    if (gone) event_producer_undeclare(producer_.get(), entry.second.declaration);
    return gone;
  });
  for (const SourceConfig& source : sources)
    if (const std::string id = source.public_id(); !entries_.contains(id)) add_source(id);
}

void EventServer::add_source(const std::string& id) {
  const base::Owned<EventDeclaration, event_declaration_free> owned(event_declaration_new(0));
  EventDeclaration* const declaration = owned.get();
  for (const auto& [key, value] : {std::pair{"topic0", "CastWarden"}, {"topic1", "SourceState"}}) {
    event_declaration_add_key_value(declaration, key, value, EVENT_VALUE_TEXT);
    event_declaration_set_name_space(declaration, key, "ravaded");
  }
  event_declaration_add_key_value(declaration, "SrcID", id.c_str(), EVENT_VALUE_TEXT);
  event_declaration_add_key_tag(declaration, "SrcID", "onvif-source");
  event_declaration_add_key(declaration, "State", EVENT_VALUE_TEXT);
  event_declaration_add_key_tag(declaration, "State", "onvif-data");
  event_declaration_set_property(declaration, "State", set_state, api_enum_to_string(SourceState::Inactive));
  EventMap& entry = entries_[id];
  entry.declaration =
      event_producer_declare_and_notify(producer_.get(), declaration, base::c_callback<&EventMap::on_complete>, &entry);
}

void EventServer::send(const std::string& id, SourceState state) {
  const auto entry = entries_.find(id);
  if (entry == entries_.end())
    return log_warning("Failed to send SourceState event for {}, couldn't find matching EventMap", id);
  const base::Owned<Event, event_free> event(event_producer_prepare_event(producer_.get(), entry->second.declaration));
  if (!event) return log_warning("Unable to find SourceState event for {}", id);
  set_state(event.get(), api_enum_to_string(state));
  glib_support::ErrorOut error;
  if (!event_producer_send_event(producer_.get(), event.get(), error))
    log_warning("Failed to send SourceState event {}: {}", id, error.message());
}

}  // namespace castwarden
