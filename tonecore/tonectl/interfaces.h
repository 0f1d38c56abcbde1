// The daemon's interfaces and what their methods do. They know JSON and libtonecore, and nothing of the bus.
#pragma once

#include <expected>
#include <span>
#include <string>
#include <tonecore.h>

#include "jansson_support/jansson_support.h"

namespace tonecore::tonectl {

// Stands where an API would, for the interface that every object has.
inline constexpr da_api base_interface = 26;

// Whom a call is for.
struct tonectl_api_context {
  da_port port;
  const da_capabilities& capabilities;  // as they were at the start
  da_api api;
};
using Context = tonectl_api_context;

// A request that is no object with members counts as empty.
inline bool is_empty(const json_t* request) { return json_object_size(request) == 0; }

using Answer = std::expected<jansson_support::Json, da_error>;
using Command = da_error(const Context&, json_t* request);  // answers {}
using Query = Answer(const Context&, json_t* request);

// It has the methods that aren't null.
struct Interface {
  da_api api;
  Command *add, *remove, *set;
  Query *get, *capabilities;
};

std::span<const Interface> interfaces();

// "EQ", "CustomParameters.AmplifierGain"
std::string short_name(da_api api);

}  // namespace tonecore::tonectl
