#include "eventpost.h"

#include <fcntl.h>
#include <map>

#include "base/file_descriptor.h"
#include "base/files.h"
#include "glib_support/source.h"

struct Event {
  struct Key {
    std::string value, name_space, tag;
  };
  std::map<std::string, Key> keys;
};

struct EventDeclaration : Event {};

struct EventProducer {
  struct Declared {
    Event event;
    glib_support::Source completion;
  };
  std::string name;
  std::map<unsigned, Declared> declared;
  unsigned last_id = 0;
};

namespace {

// "CastWarden event SrcID[onvif-source]=SIP ravaded:topic0=CastWarden"
bool write_line(const EventProducer& producer, const char* what, const Event& event) {
  std::string line = producer.name + ' ' + what;
  for (const auto& [name, key] : event.keys) {
    line += ' ' + (key.name_space.empty() ? name : key.name_space + ':' + name);
    line += (key.tag.empty() ? "" : '[' + key.tag + ']') + '=' + key.value;
  }
  const base::FileDescriptor file(::open("/run/eventpost/events", O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644));
  return file && base::write_all(file.get(), line + '\n');
}

}  // namespace

EventDeclaration* event_declaration_new(int) { return new EventDeclaration; }
void event_declaration_free(EventDeclaration* declaration) { delete declaration; }
void event_declaration_add_key(EventDeclaration* declaration, const char* key, int) { declaration->keys[key]; }
void event_declaration_add_key_value(EventDeclaration* declaration, const char* key, const char* value, int) {
  declaration->keys[key].value = value;
}
void event_declaration_set_name_space(EventDeclaration* declaration, const char* key, const char* name_space) {
  declaration->keys[key].name_space = name_space;
}
void event_declaration_add_key_tag(EventDeclaration* declaration, const char* key, const char* tag) {
  declaration->keys[key].tag = tag;
}
void event_declaration_set_property(EventDeclaration* declaration, const char*, void (*set)(Event*, const char*),
                                    const char* first_value) {
  set(declaration, first_value);
}

EventProducer* event_producer_new(const char* name) { return new EventProducer{name}; }
void event_producer_free(EventProducer* producer) { delete producer; }

unsigned event_producer_declare_and_notify(EventProducer* producer, const EventDeclaration* declaration,
                                           void (*complete)(unsigned, void*), void* user) {
  const unsigned id = ++producer->last_id;
  producer->declared[id] = {*declaration, glib_support::soon([=] { complete(id, user); })};
  write_line(*producer, "declare", *declaration);
  return id;
}

void event_producer_undeclare(EventProducer* producer, unsigned id) {
  if (const auto taken = producer->declared.extract(id)) write_line(*producer, "withdraw", taken.mapped().event);
}

Event* event_producer_prepare_event(EventProducer* producer, unsigned id) {
  const auto found = producer->declared.find(id);
  return found == producer->declared.end() ? nullptr : new Event(found->second.event);
}

void event_set_value(Event* event, const char* key, const char* value) {
  if (const auto found = event->keys.find(key); found != event->keys.end()) found->second.value = value;
}

gboolean event_producer_send_event(EventProducer* producer, const Event* event, GError** error) {
  if (write_line(*producer, "event", *event)) return true;
  g_set_error_literal(error, G_FILE_ERROR, G_FILE_ERROR_FAILED, "The event could not be written");
  return false;
}

void event_free(Event* event) { delete event; }
