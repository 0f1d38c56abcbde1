#include "recorder/takebox_av/common/trigger.h"

#include <mutex>

#include "recorder/takebox_av/common/option_texts.h"

namespace recorder {
namespace {

std::mutex lock;  // the record has no room for it, and a process has one record

}  // namespace

Trigger trigger_of(const takebox_av_parameters& parameters) {
  std::lock_guard guard(lock);
  return {or_empty(parameters.event_name), or_empty(parameters.trigger_name), parameters.trigger_time_us};
}

void set_trigger(takebox_av_parameters& parameters, Trigger& kept, Trigger trigger) {
  std::lock_guard guard(lock);
  kept = std::move(trigger);
  parameters.event_name = kept.event_name.c_str();
  parameters.trigger_name = kept.trigger_name.c_str();
  parameters.trigger_time_us = kept.time_us;
}

}  // namespace recorder
