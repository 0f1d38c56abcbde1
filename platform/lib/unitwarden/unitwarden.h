/* libunitwarden: lets a service without privileges start and stop units, through com.dizo.UnitWarden.
 * The calls return when the order was taken, not when the unit has followed it. Any thread. */
#ifndef UNITWARDEN_H
#define UNITWARDEN_H

#include <glib.h>

G_BEGIN_DECLS

gboolean unitwarden_start_service(const char* unit, GError** error);
gboolean unitwarden_stop_service(const char* unit, GError** error);

G_END_DECLS

#endif
