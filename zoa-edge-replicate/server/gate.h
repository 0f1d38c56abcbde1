// The service's door: it accepts connections and reads the head of each one's request, so that the HTTP library only
// meets sound ones. Belongs to the main loop.
#pragma once

#include <functional>
#include <gio/gio.h>
#include <list>
#include <string>

#include "glib_support/handles.h"
#include "glib_support/source.h"

namespace zoa_edge_replicate::server {

class Gate {
 public:
  // `request` begins with the admitted head, and goes on with what has come of the body.
  using Admitted = std::function<void(glib_support::Object<GSocket> connection, std::string request)>;

  Gate(GSocket* door, Admitted admitted);

 private:
  struct Visitor {
    glib_support::Object<GSocket> connection;
    std::string request;
    glib_support::Source readable;
  };
  using Place = std::list<Visitor>::iterator;

  void open();
  void let_in();
  void read(Place visitor);
  void admit(glib_support::Object<GSocket> connection, const std::string& request, std::size_t head_size);

  const glib_support::Object<GSocket> door_;
  const Admitted admitted_;
  std::list<Visitor> visitors_;  // whose head isn't complete yet, the oldest first
  glib_support::Source next_;
};

}  // namespace zoa_edge_replicate::server
