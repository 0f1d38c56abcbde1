// The scheduling engine: carries out the events of the schedules when their time comes. It holds the schedule entries
// whose intervals are on, and what follows from them: the activities of every player. Of the site's music the user may
// choose another source than the default one, and the fallback player steps in when that source stays silent.
//
// Part of the shared context, used under its lock. It waits for nothing, and sends nothing but triggers: whoever calls
// publishes the states when they changed.
#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

#include "cuecaster/engine/ipc.h"
#include "cuecaster/model/compute.h"
#include "cuecaster/model/day_span.h"
#include "cuecaster/model/ongoing_state.h"

namespace cuecaster::engine {

using audio_common::ApiError;
using model::Date;
using model::DateTime;

class Executor {
 public:
  // A day with too many events is left out whole, and its neighbours go on. Only a change of the configuration is
  // refused for it, and only where the previous executor carries that day out: nobody could mend the calendar
  // otherwise.
  enum class OverfullDay { Refuse, LeaveOut };

  // The state of things at `now`, without sending the triggers that have passed. From a previous executor it takes over
  // what the user and the players said: the chosen source, if the same interval is still on, and what is playing. While
  // that source is the same, so does the fallback go on.
  static std::expected<Executor, ApiError> rebuild_and_catch_up(const DateTime& now,
                                                                const model::SchedulerConf& configuration,
                                                                OverfullDay overfull,
                                                                const Executor* previous = nullptr);

  // Whether the calendar has moved on since a day was last begun.
  bool is_new_day(const DateTime& now) const { return now.date > today_; }
  void begin_day(const DateTime& now, const model::SchedulerConf& configuration);  // adds what the new date brings

  // Everything due up to and at `now`; true when an interval began or ended, or the fallback changed.
  bool process_due_events(const DateTime& now, Ipc& ipc) { return process(now, &ipc, nullptr); }

  // Chooses a source of the ongoing music, or none. False when it was chosen already.
  std::expected<bool, ApiError> set_active_source_index(std::optional<std::uint64_t> index);
  // What the music's players report; true when the fallback changed.
  bool set_other_source_active(bool active);

  model::OngoingState current_state(const model::CapabilitiesByService& capabilities) const;
  std::optional<std::uint64_t> active_source_index() const;
  const ServiceStates& states() const { return states_; }  // every target of the enabled schedules
  const DateTime& processed_until() const { return processed_until_; }

 private:
  using Source = std::shared_ptr<const model::EventSource>;

  // A schedule entry while an interval of it is on.
  struct Ongoing {
    Source source;
    std::optional<std::uint64_t> index;  // of the activity that it has on; of the chosen source
    bool is_music = false;
    bool is_fallback = false;
    std::size_t intervals = 0;  // they may overlap
    std::uint64_t number = 0;   // a later beginning has a higher one

    std::optional<std::string_view> activity() const;  // at the index, if there is one
  };

  std::expected<void, ApiError> plan(Date day, model::ComputeContext& context);
  void leave_out(Date day, const ApiError& reason);
  bool carries_out(Date day) const;
  bool process(const DateTime& now, Ipc* ipc, const Executor* previous);
  void begin_interval(const Source& source, const Executor* previous);
  void end_interval(const model::EventSource& source);
  std::optional<std::uint64_t> source_to_go_on_with(const model::EventSource& music) const;
  const Ongoing* music() const;  // that began last; null pointer: none
  std::optional<std::string_view> active_source() const;
  void go_on_with_fallback_of(const Executor& previous);
  bool apply_fallback();
  void update_states(ServiceStates before);

  std::vector<model::ComputedEvent> events_;  // not carried out yet, the next one last
  Date today_;
  model::DaySpan span_;  // of the configuration that the events come from
  std::set<Date> left_out_;
  ServiceStates states_;
  DateTime processed_until_;

  std::map<ScheduledBy, Ongoing> ongoing_;
  std::uint64_t begun_ = 0;                    // intervals and activities so far
  std::optional<DateTime> fallback_deadline_;  // until then a new source may take its time to play
  bool other_source_active_ = false;           // something else than the fallback is playing
};

}  // namespace cuecaster::engine
