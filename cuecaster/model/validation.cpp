#include "cuecaster/model/validation.h"

#include <algorithm>
#include <limits>
#include <set>
#include <unordered_map>

#include "cuecaster/model/errors.h"

namespace cuecaster::model {

namespace {

using Checked = std::expected<void, ApiError>;
using Chain = std::expected<std::size_t, ApiError>;  // links on the longest way down the references

// Follows the references of one resource. What was found good is remembered, so that a thing that many refer
// to is checked once; its chain is remembered too, so that the verdict doesn't depend on the order of checks.
class References {
 public:
  explicit References(std::string_view resource) : resource_(resource) {}

  template <class Table, class Check>
  Chain follow(const Table& table, const std::string& id, Check check) {
    if (const auto known = good_.find(id); known != good_.end()) return known->second;
    if (path_.contains(id) || path_.size() == longest_reference_chain) return recursion(id);
    const auto found = table.find(id);
    if (found == table.end()) return std::unexpected(audio_common::resource_id_not_found_error(id, resource_));

    path_.insert(found->first);
    const Chain below = check(found->second);
    if (below && *below >= longest_reference_chain) return recursion(id);
    path_.erase(found->first);
    if (!below) return below;
    return good_[found->first] = *below + 1;
  }

 private:
  Chain recursion(std::string_view id) const {
    return std::unexpected(recursive_definition_error(id, resource_, path_));
  }

  const std::string_view resource_;
  std::set<std::string_view> path_;
  std::unordered_map<std::string_view, std::size_t> good_;
};

class Validation {
 public:
  explicit Validation(const SchedulerConf& configuration) : configuration_(configuration) {}

  Chain check_date_classification_id(const std::string& id) {
    return classifications_.follow(configuration_.date_classifications, id,
                                   [this](const DateClassification& c) { return check_classification_references(c); });
  }

  Chain validate_schedule(const std::string& id) {
    return schedules_.follow(configuration_.schedules, id, [this](const Schedule& schedule) {
      Chain longest = 0;
      for (const auto& [entry_id, entry] : schedule.entries) {
        const Chain chain = validate_entry(entry_id, entry);
        if (!chain) return chain;
        longest = std::max(*longest, *chain);
      }
      return longest;
    });
  }

 private:
  Chain check_classification_references(const DateClassification& classification) {
    if (const auto* c = std::get_if<Matches>(&classification)) return check_date_classification_id(c->id);
    if (const auto* c = std::get_if<Not>(&classification)) return check_classification_references(*c->inner);
    if (const auto* c = std::get_if<Any>(&classification)) return check_each(c->elements);
    if (const auto* c = std::get_if<All>(&classification)) return check_each(c->elements);
    return 0;
  }

  Chain check_each(const std::vector<DateClassification>& elements) {
    Chain longest = 0;
    for (const DateClassification& element : elements) {
      const Chain chain = check_classification_references(element);
      if (!chain) return chain;
      longest = std::max(*longest, *chain);
    }
    return longest;
  }

  Chain validate_entry(const std::string& entry_id, const ScheduleEntry& entry) {
    if (entry.if_date) {
      if (const Chain chain = check_classification_references(*entry.if_date); !chain) return chain;
    }
    if (const auto& ids = entry.activity_ids; ids && (ids->empty() || std::ranges::count(*ids, std::string()))) {
      return std::unexpected(invalid_activity_id_error());
    }
    if (const auto* relative = std::get_if<RelativeEvents>(&entry.events)) return validate(*relative, entry_id);
    for (const auto& [event_id, event] : std::get<AbsoluteEvents>(entry.events).events) {
      if (const Checked checked = validate(event, event_id, entry_id); !checked) {
        return std::unexpected(checked.error());
      }
    }
    return 0;
  }

  Chain validate(const RelativeEvents& events, const std::string& entry_id) {
    using Moved = Interval<std::optional<FlexibleTime>>;
    if (const auto* interval = events.transform ? std::get_if<Moved>(&*events.transform) : nullptr) {
      const Checked checked = validate_event_parameters(interval->trigger_period_seconds,
                                                        interval->trigger_delay_seconds, std::nullopt, entry_id);
      if (!checked) return std::unexpected(checked.error());
    }
    return validate_schedule(events.relative_to);
  }

  static Checked validate(const Event& event, const std::string& event_id, const std::string& entry_id) {
    const auto* interval = std::get_if<Interval<TimeOfDay>>(&event);
    if (!interval) return {};
    const Checked checked = validate_event_parameters(interval->trigger_period_seconds, interval->trigger_delay_seconds,
                                                      event_id, entry_id);
    if (!checked) return checked;
    if (interval->start > interval->end) return std::unexpected(interval_end_time_before_start_time_error());
    return {};
  }

  const SchedulerConf& configuration_;
  References classifications_{date_classifications_resource};
  References schedules_{schedules_resource};
};

}  // namespace

std::expected<void, ApiError> validate(const SchedulerConf& configuration) {
  Validation validation(configuration);
  for (const auto& [id, classification] : configuration.date_classifications) {
    if (const Chain chain = validation.check_date_classification_id(id); !chain) return std::unexpected(chain.error());
  }
  for (const auto& [id, schedule] : configuration.schedules) {
    if (const Chain chain = validation.validate_schedule(id); !chain) return std::unexpected(chain.error());
  }
  return {};
}

std::expected<void, ApiError> validate_event_parameters(std::optional<std::uint32_t> trigger_period_seconds,
                                                        std::optional<std::uint32_t> trigger_delay_seconds,
                                                        std::optional<std::string_view> event_id,
                                                        std::string_view entry_id) {
  using audio_common::integer_out_of_range_error;
  constexpr std::int64_t longest = std::numeric_limits<std::uint32_t>::max();
  if (trigger_period_seconds == 0u) {
    return std::unexpected(integer_out_of_range_error("triggerPeriodSeconds", 0, 1, longest));
  }
  if (!trigger_delay_seconds) return {};
  if (!trigger_period_seconds) {
    return std::unexpected(invalid_event_parameter_error("triggerDelaySeconds", event_id, entry_id));
  }
  if (*trigger_delay_seconds > *trigger_period_seconds) {
    return std::unexpected(
        integer_out_of_range_error("triggerDelaySeconds", *trigger_delay_seconds, 0, *trigger_period_seconds));
  }
  return {};
}

}  // namespace cuecaster::model
