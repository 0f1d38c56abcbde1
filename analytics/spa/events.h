// For writing a plug-in's static tables of events.
#pragma once

#include <array>

#include "analytics/spa/soundsense.h"

namespace analytics::spa {

// The tables are exported as these arrays, which have the layout of C's.
template <std::size_t count>
using Topics = std::array<spa_soundsense_topic, count>;
template <std::size_t count>
using Events = std::array<spa_soundsense_event, count>;

template <class Record, std::size_t count>
constexpr auto addresses_of(const std::array<Record, count>& records) {
  std::array<const Record*, count> addresses;
  for (std::size_t i = 0; i < count; ++i) addresses[i] = &records[i];
  return addresses;
}

constexpr spa_soundsense_topic makers_topic(const char* name, const char* nice_name) {
  return {name, nice_name, "ravaded"};
}

enum class Carries { measurements, condition };

// `topics` points at the event's two topics.
constexpr spa_soundsense_event event(const char* name, const char* description, Carries carries,
                                     const spa_soundsense_topic* const* topics) {
  return {name, description, 0, carries == Carries::measurements, carries == Carries::condition, topics, 2, 0};
}

}  // namespace analytics::spa
