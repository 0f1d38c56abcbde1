#include "platform/analytics_host/rack.h"

#include <cmath>
#include <cstdio>

#include "analytics/spa/stream.h"

namespace platform::analytics_host {

namespace {

namespace json = jansson_support;

// A text as it is, anything else as JSON.
Items items_of(json_t* object) {
  Items items;
  const char* key;
  json_t* value;
  json_object_foreach(object, key, value) {
    items[key] = json::read<std::string>(value).value_or(json::dump(value, JSON_ENCODE_ANY));
  }
  return items;
}

// The time is that of the sound so far, in seconds.
void print(std::uint64_t frames, unsigned rate, const char* plugin, Json more) {
  const Json line = json::object("time", std::round(100.0 * frames / rate) / 100, "plugin", plugin);
  json_object_update(line.get(), more.get());
  std::puts(json::dump(line.get(), JSON_REAL_PRECISION(7)).c_str());
  std::fflush(stdout);
}

}  // namespace

Rack::Rack(json_t* configuration) {
  const auto source = json::member<std::string>(configuration, "source").value_or("");
  const auto input = json::member<std::string>(configuration, "input").value_or("");
  size_t index;
  json_t* plugin;
  json_array_foreach(json_object_get(configuration, "plugins"), index, plugin) {
    const auto kind = json::member<std::string>(plugin, "kind").value_or("");
    const unsigned rate = json::member<unsigned>(plugin, "rate").value_or(48000);
    auto instance = Instance::load(kind, items_of(json_object_get(plugin, "properties")));
    if (!instance ||
        instance->start(mono_format(rate, source, input), items_of(json_object_get(plugin, "config"))) != 0) {
      std::fprintf(stderr, "The plug-in \"%s\" does not start.\n", kind.c_str());
      continue;
    }
    set_params(slots_.emplace_back(std::move(instance), rate), json_object_get(plugin, "params"));
  }
}

std::set<unsigned> Rack::rates() const {
  std::set<unsigned> rates;
  for (const Slot& slot : slots_) rates.insert(slot.rate);
  return rates;
}

void Rack::feed(unsigned rate, auto sound, std::size_t frames) {
  for (Slot& slot : slots_) {
    if (slot.rate != rate) continue;
    slot.instance->process(sound);
    slot.frames += frames;
    print_changes(slot);
  }
}

void Rack::feed(unsigned rate, spa_buffer* buffer) {
  if (buffer->n_datas > 0) feed(rate, buffer, analytics::spa::bytes_of(buffer->datas[0]).size() / sizeof(float));
}

void Rack::feed(unsigned rate, std::span<const float> samples) { feed(rate, samples, samples.size()); }

void Rack::set_params(json_t* by_plugin) {
  for (Slot& slot : slots_) set_params(slot, json_object_get(by_plugin, slot.instance->name()));
}

void Rack::set_params(Slot& slot, json_t* values) {
  Json changed = json::object();
  const char* key;
  json_t* value;
  json_object_foreach(values, key, value) {
    if (!json_equal(value, json_object_get(slot.given.get(), key))) json_object_set(changed.get(), key, value);
  }
  if (json_object_size(changed.get()) == 0) return;
  json_object_update(slot.given.get(), changed.get());
  const int result = slot.instance->set_params(changed.get());
  print(slot.frames, slot.rate, slot.instance->name(), json::object("params", std::move(changed), "result", result));
}

void Rack::print_changes(Slot& slot) {
  const Json events = slot.instance->changed_events();
  const char* name;
  json_t* data;
  json_object_foreach(events.get(), name, data) {
    print(slot.frames, slot.rate, slot.instance->name(), json::object("event", name, "data", json::share(data)));
  }
}

}  // namespace platform::analytics_host
