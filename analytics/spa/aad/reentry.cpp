#include "analytics/spa/aad/reentry.h"

#include <algorithm>
#include <cstdlib>

namespace analytics::spa::aad {

namespace {

using Flags = ReentryWatch::Flags;

struct Rule {
  Call call;
  const char* function;
  struct {
    std::atomic<bool> Flags::*flag;
    const char* message;
  } takes[2];
};

constexpr Rule rules[] = {
    {Call::process,
     "process",
     {{&Flags::processing, "process reentry, data may be corrupted"},
      {&Flags::format, "process while init, data is safe"}}},
    {Call::init,
     "init",
     {{&Flags::control, "init: spa_impl reentry, data may be corrupted"},
      {&Flags::format, "running init+process, data may be corrupted"}}},
    {Call::clear,
     "clear",
     {{&Flags::processing, "running clear+proces, data may be corrupted"},
      {&Flags::control, "running clear+spa, data may be corrupted"}}},
    {Call::deactivate, "deactivate", {}},
    {Call::enum_props, "enum_props", {{&Flags::control, "enum_props: spa_impl reentry, data may be corrupted"}}},
    {Call::enum_events, "enum_events", {{&Flags::control, "enum_events: spa_impl reentry, data may be corrupted"}}},
    {Call::get_params, "get_params", {{&Flags::control, "get_params: spa_impl reentry, data may be corrupted"}}},
    {Call::set_params, "set_params", {{&Flags::control, "set_params: spa_impl reentry, data may be corrupted"}}},
    {Call::get_interface,
     "get_interface",
     {{&Flags::control, "get_interface: spa_impl reentry, data may be corrupted"}}},
};

std::atomic<bool> factory_flag;

std::atomic<bool>* take(std::atomic<bool>& flag, const char* message) {
  if (flag.exchange(true)) syslog(LOG_ERR, "%s", message);
  return &flag;
}

}  // namespace

ReentryWatch::ReentryWatch(Flags* flags, Call call) {
  if (call == Call::factory) {
    taken_[0] = take(factory_flag, "aad-spa-factory re-entry, data may be corrupted");
    return;
  }
  const Rule& rule = *std::ranges::find(rules, call, &Rule::call);
  if (!flags) {
    log_failed("impl != ((void *)0)", rule.function);
    std::exit(2);
  }
  for (std::size_t i = 0; i < taken_.size() && rule.takes[i].flag; ++i)
    taken_[i] = take(flags->*rule.takes[i].flag, rule.takes[i].message);
  if (call == Call::clear) taken_ = {};  // they stay set: the handle is about to be freed
}

ReentryWatch::~ReentryWatch() {
  for (std::atomic<bool>* flag : taken_)
    if (flag) flag->store(false, std::memory_order_release);
}

}  // namespace analytics::spa::aad
