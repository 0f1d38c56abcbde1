// Tells libtonecore what other services have decided. That no backend cares is no failure.
#pragma once

#include <da_port.h>
#include <optional>

namespace tonecore::tonectl {

// `port` is null for the PoE class.
bool notify(const da_port* port, int property, int value);

bool notify_connection_type(const da_port& port, const char* name);
bool notify_gain_and_mute(const da_port& port, std::optional<double> gain, std::optional<bool> mute);
// The backends hear of two-way communication only while its echo is cancelled.
void apply_echo_cancelling(const da_port& port, bool enabled);

// The value that has this name, by one of libtonecore's functions for names.
std::optional<int> named(const char* name, const char* (*name_of)(int));

}  // namespace tonecore::tonectl
