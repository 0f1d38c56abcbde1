/* libeventpost: a program declares its events to the device, and sends them. For the thread of GLib's default main
 * loop. This one writes a line for each declaration, event and withdrawal to /run/eventpost/events. */
#ifndef EVENTPOST_H
#define EVENTPOST_H

#include <glib.h>

G_BEGIN_DECLS

typedef struct EventProducer EventProducer;
typedef struct EventDeclaration EventDeclaration;
typedef struct Event Event;

enum { EVENT_VALUE_TEXT = 4 };

EventDeclaration* event_declaration_new(int flags);
void event_declaration_free(EventDeclaration* declaration);
void event_declaration_add_key(EventDeclaration* declaration, const char* key, int type);
void event_declaration_add_key_value(EventDeclaration* declaration, const char* key, const char* value, int type);
void event_declaration_set_name_space(EventDeclaration* declaration, const char* key, const char* name_space);
void event_declaration_add_key_tag(EventDeclaration* declaration, const char* key, const char* tag);
/* The event tells a state, which `set` gives its first value. */
void event_declaration_set_property(EventDeclaration* declaration, const char* key,
                                    void (*set)(Event* event, const char* value), const char* first_value);

EventProducer* event_producer_new(const char* name);
void event_producer_free(EventProducer* producer);
/* Returns the declaration's id. `complete` is called later, from the main loop, unless it is withdrawn before. */
unsigned event_producer_declare_and_notify(EventProducer* producer, const EventDeclaration* declaration,
                                           void (*complete)(unsigned id, void* user), void* user);
void event_producer_undeclare(EventProducer* producer, unsigned id);

/* NULL for an id that is not declared. */
Event* event_producer_prepare_event(EventProducer* producer, unsigned id);
void event_set_value(Event* event, const char* key, const char* value);
gboolean event_producer_send_event(EventProducer* producer, const Event* event, GError** error);
void event_free(Event* event);

G_END_DECLS

#endif
