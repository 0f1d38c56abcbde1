// The device's library that says which user may do what, in front of the members that change something.
// Nothing is remembered between two checks.
#pragma once

#include "dovedez/bus_binding/interface.h"

namespace dovedez::zidid {

struct ZididError {
  enum class Kind : std::uint8_t { BusError, NotAuthorized, UnknownUser, LibraryError } kind;
  std::string debug_text;  // of the two kinds that are faults, not refusals
};

class Zidid {
 public:
  explicit Zidid(
      bus_binding::Connection& connection);  // a library that refuses, and a second one in the process, are stops
  Zidid(const Zidid&) = delete;
  ~Zidid();

  Task<std::expected<void, ZididError>> check_sender(const char* sender, std::string action);

  // The actions are "<interface>.<member>". A caller learns nothing of the reason for a refusal.
  bus_binding::Guard guard(const char* interface, std::string_view log_target);

 private:
  Task<bus_binding::Result<>> authorize(const char* sender, std::string action, std::string_view log_target);

  bus_binding::Connection& connection_;
};

Zidid& init(bus_binding::Connection& connection);

}  // namespace dovedez::zidid
