#include "cuecaster/engine/upgrade.h"

#include <algorithm>

#include "audio_common/logging.h"
#include "audio_common/upgrade.h"
#include "audio_common/uuid.h"
#include "cuecaster/model/configuration.h"

namespace cuecaster::engine {

using audio_common::UpgradeError;
using Done = std::expected<void, std::string>;

namespace {

constexpr std::string_view log_target = "cuecaster::upgrade_main";

std::string zone_uuid(std::string_view zone) {
  static const auto zones = audio_common::named_uuid({}, "v1-string-zone-id-to-v2-destination-conf-uuid");
  return text(audio_common::named_uuid(zones, zone));
}

std::unexpected<std::string> unfit(std::string_view name, std::string_view expected) {
  return std::unexpected(fmt::format("`{}` is no {}", name, expected));
}

// Calls `step` for every member, which must be an object itself.
template <class Step>
Done for_each_object(json::Value* parent, std::string_view name, Step step) {
  json::Object* objects = parent ? parent->object() : nullptr;
  if (!objects) return unfit(name, "object");
  for (auto& [key, value] : *objects) {
    if (!value.object()) return unfit(key, "object");
    if (Done done = step(*value.object()); !done) return done;
  }
  return {};
}
json::Value* member(json::Value& document, std::string_view name) {
  json::Value* configuration = document.object() ? document.object()->find("schedulerConfig") : nullptr;
  return configuration && configuration->object() ? configuration->object()->find(name) : nullptr;
}
template <class Step>
Done for_each_schedule(json::Value& document, Step step) {
  return for_each_object(member(document, "schedules"), "schedules", step);
}
template <class Step>
Done for_each_entry(json::Value& document, Step step) {
  return for_each_schedule(
      document, [&](json::Object& schedule) { return for_each_object(schedule.find("entries"), "entries", step); });
}

std::string converted_id(const std::string& id) {
  return id == "backgroundMusicSchedule" ? text(audio_common::named_uuid({}, id)) : id;
}

Done convert_reference(json::Object& entry) {
  json::Value* events = entry.find("events");
  if (!events || !events->object()) return unfit("events", "object");
  json::Value* relative = events->object()->find("RelativeEvents");
  if (!relative) return {};
  json::Value* target = relative->object() ? relative->object()->find("relativeTo") : nullptr;
  if (!target || !target->string()) return unfit("relativeTo", "string");
  *target = converted_id(*target->string());
  return {};
}

// The first format was the bare configuration. Schedules get an owner, a state and a name; the background music gets an
// id like the others.
Done to_v2(json::Value& document) {
  document = json::Object{{"schedulerConfig", std::move(document)}};
  Done done = for_each_schedule(document, [](json::Object& schedule) -> Done {
    schedule.set("owner", "ZOADezu");
    schedule.set("enabled", true);
    schedule.set("niceName", "");
    json::Value* entries = schedule.find("entries");
    if (!entries) return unfit("entries", "object");
    if (!entries->object()) return {};
    return for_each_object(entries, "entries", convert_reference);
  });
  if (!done) return done;
  json::Value& schedules = *member(document, "schedules");
  std::vector<json::Object::Member> renamed;
  for (auto& [id, schedule] : *schedules.object()) renamed.emplace_back(converted_id(id), std::move(schedule));
  schedules = json::Object::from_members(std::move(renamed));
  return {};
}

template <class Step>
Done change_targets(json::Value& document, Step step) {
  return for_each_schedule(document, [&](json::Object& schedule) -> Done {
    json::Value* targets = schedule.find("applyTo");
    if (!targets || !targets->array()) return unfit("applyTo", "array");
    return step(*targets->array());
  });
}

// The names of zones become ids.
Done to_v3(json::Value& document) {
  return change_targets(document, [](json::Array& targets) -> Done {
    for (json::Value& target : targets) {
      const json::Value* service = target.find("service");
      if (!service || !service->string()) return unfit("service", "string");
      if (*service->string() != "zuzov-idiz") continue;
      json::Value* instance = target.object()->find("schedulableInstance");
      if (!instance || !instance->string()) return unfit("schedulableInstance", "string");
      *instance = zone_uuid(*instance->string());
    }
    return {};
  });
}

// The zones for advertisements and announcements are gone.
Done to_v4(json::Value& document) {
  return change_targets(document, [](json::Array& targets) -> Done {
    std::erase_if(targets, [](const json::Value& target) {
      const json::Value* instance = target.find("schedulableInstance");
      return instance && (*instance == zone_uuid("adContentZone") || *instance == zone_uuid("announcementContentZone"));
    });
    return {};
  });
}

void drop_nulls(json::Object& object) {
  std::vector<std::string> names;
  for (const auto& [name, value] : object)
    if (value.is_null()) names.push_back(name);
  for (const std::string& name : names) object.erase(name);
}

// A date test names only what it tests.
Done to_v5(json::Value& document) {
  Done done = for_each_object(member(document, "dateClassifications"), "dateClassifications", [](json::Object& test) {
    drop_nulls(test);
    return Done();
  });
  if (!done) return done;
  return for_each_entry(document, [](json::Object& entry) -> Done {
    json::Value& test = entry["ifDate"];
    if (test.object()) drop_nulls(*test.object());
    return {};
  });
}

// One activity becomes a list of them, with a default.
Done to_v6(json::Value& document) {
  return for_each_entry(document, [](json::Object& entry) -> Done {
    const json::Value* activity = entry.find("activityId");
    if (!activity) return std::unexpected("missing `activityId`");
    const bool is_named = activity->string();
    json::Value ids = is_named ? json::Value(json::Array{*activity}) : json::Value();
    entry.erase("activityId");
    entry.set("activityIds", std::move(ids));
    entry.set("defaultIndex", is_named ? json::Value(0) : json::Value());
    return {};
  });
}

constexpr audio_common::UpgradeStep steps[] = {to_v2, to_v3, to_v4, to_v5, to_v6};

}  // namespace

std::expected<void, std::string> upgrade_configuration(const std::string& path) {
  const auto upgraded =
      audio_common::upgrade_file({.path = path, .steps = steps, .log_target = log_target, .log_text = "Upgrading v"});
  if (upgraded) return {};
  const auto& [kind, text] = upgraded.error();
  using Kind = UpgradeError::Kind;
  if (kind == Kind::open) audio_common::log::error(log_target, "Unable to open config. Error: {}", text);
  if (kind == Kind::parse) audio_common::log::error(log_target, "Failed to parse config. Error: {}", text);
  if (kind == Kind::downgrade) {
    audio_common::log::error(log_target, "{}", text);
    return std::unexpected("UpgradeError");
  }
  return std::unexpected(text);
}

}  // namespace cuecaster::engine
