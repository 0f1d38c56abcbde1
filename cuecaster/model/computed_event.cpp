#include "cuecaster/model/computed_event.h"

#include <tuple>

namespace cuecaster::model {

std::weak_ordering ComputedEvent::operator<=>(const ComputedEvent& other) const {
  if (const auto order = std::tie(time, kind) <=> std::tie(other.time, other.kind); order != 0) return order;
  return source == other.source ? std::weak_ordering::equivalent : order_within(kind, *source, *other.source);
}

std::weak_ordering order_within(ComputedEvent::Kind kind, const EventSource& a, const EventSource& b) {
  const auto activities =
      kind == ComputedEvent::Kind::Trigger ? a.action() <=> b.action() : a.activity_ids <=> b.activity_ids;
  if (activities != 0) return activities;
  return std::tie(a.default_index, a.schedule_id, a.schedule_entry_id, a.owner) <=>
         std::tie(b.default_index, b.schedule_id, b.schedule_entry_id, b.owner);
}

}  // namespace cuecaster::model
