#include "plugin_instance.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <lv2/atom/atom.h>
#include <lv2/buf-size/buf-size.h>
#include <lv2/core/lv2_util.h>
#include <lv2/options/options.h>
#include <lv2/urid/urid.h>
#include <memory>
#include <span>
#include <string_view>
#include <syslog.h>

namespace {

struct Instance : plugin_instance {
  std::unique_ptr<float*[]> port_memory;
  std::unique_ptr<float[]> control_memory;
};

std::size_t audio_ports(const plugin_definition& definition) {
  return definition.audio_inputs + definition.audio_outputs;
}
std::size_t all_ports(const plugin_definition& definition) {
  return audio_ports(definition) + definition.control_inputs;
}

template <class T>
double value_as(const LV2_Options_Option& option) {
  return option.value ? static_cast<double>(*static_cast<const T*>(option.value)) : 0;
}

// 0 for what is no length that a run could have.
std::size_t length_in(const LV2_Options_Option& option, const LV2_URID_Unmap& unmap) {
  const char* uri = unmap.unmap(unmap.handle, option.type);
  const std::string_view type = uri ? uri : "";
  const double length = type == LV2_ATOM__Int      ? value_as<std::int32_t>(option)
                        : type == LV2_ATOM__Long   ? value_as<std::int64_t>(option)
                        : type == LV2_ATOM__Float  ? value_as<float>(option)
                        : type == LV2_ATOM__Double ? value_as<double>(option)
                                                   : 0;
  return length > 0 && length <= UINT32_MAX ? std::llround(length) : 0;
}

std::size_t get_max_buffer_size(const LV2_Feature* const* features, double sample_rate) {
  const auto* map = static_cast<const LV2_URID_Map*>(lv2_features_data(features, LV2_URID__map));
  const auto* unmap = static_cast<const LV2_URID_Unmap*>(lv2_features_data(features, LV2_URID__unmap));
  const auto* option = static_cast<const LV2_Options_Option*>(lv2_features_data(features, LV2_OPTIONS__options));
  if (map && unmap && option) {
    for (const LV2_URID wanted = map->map(map->handle, LV2_BUF_SIZE__maxBlockLength); option->key; ++option) {
      if (const std::size_t length = option->key == wanted ? length_in(*option, *unmap) : 0) return length;
    }
  }
  const auto second = static_cast<std::size_t>(std::fmin(std::ceil(sample_rate), UINT32_MAX));
  syslog(LOG_WARNING, "%s: Failed to find maximum buffer size, defaulting to %zu", __func__, second);
  return second;
}

void log_invalid_call(const plugin_instance* instance, const char* function) {
  syslog(LOG_ERR, "%s: %s() called with invalid parameters", instance ? instance->definition.name : "LV2", function);
}

bool take_changed_controls(plugin_instance& instance) {
  bool changed = false;
  float* const* ports = instance.ports + audio_ports(instance.definition);
  for (std::size_t control = 0; control < instance.definition.control_inputs; ++control) {
    const float value = *ports[control], known = instance.controls[control];
    // What is not a number differs even from itself, and would be refused and logged in every run.
    if (value == known || (std::isnan(value) && std::isnan(known))) continue;
    instance.controls[control] = value;
    changed = true;
  }
  return changed;
}

}  // namespace

plugin_instance* plugin_instance_new(const plugin_definition* definition, const LV2_Feature* const* features) {
  const auto refuse = [](const char* reason) {
    syslog(LOG_ERR, "LV2: %s", reason);
    return nullptr;
  };
  if (!definition || !definition->run || !definition->name || !audio_ports(*definition) ||
      !(definition->sample_rate > 0)) {
    return refuse("Plugin definition is not valid");
  }
  std::unique_ptr<Instance> instance(new (std::nothrow) Instance{{*definition}});
  if (!instance) return refuse("Failed to allocate plugin instance");
  instance->port_memory.reset(instance->ports = new (std::nothrow) float*[all_ports(*definition)]());
  if (!instance->ports) return refuse("Failed to allocate plugin ports");
  instance->control_memory.reset(instance->controls = new (std::nothrow) float[definition->control_inputs]());
  if (!instance->controls) return refuse("Failed to allocate plugin control values");

  instance->max_block_length = get_max_buffer_size(features, definition->sample_rate);
  syslog(LOG_INFO, "%s: Initialized plugin with sample rate %lf Hz", definition->name, definition->sample_rate);
  return instance.release();
}

void plugin_instance_free(plugin_instance* instance) { delete static_cast<Instance*>(instance); }

void plugin_instance_connect_port(LV2_Handle handle, uint32_t index, void* buffer) {
  auto* instance = static_cast<plugin_instance*>(handle);
  if (!instance || index >= all_ports(instance->definition)) return log_invalid_call(instance, __func__);
  instance->ports[index] = static_cast<float*>(buffer);
}

void plugin_instance_activate(LV2_Handle handle) {
  auto* instance = static_cast<plugin_instance*>(handle);
  if (!instance) return log_invalid_call(nullptr, __func__);
  if (instance->definition.activate) instance->definition.activate(instance->definition.user_data);
  instance->needs_update = true;
}

void plugin_instance_run(LV2_Handle handle, uint32_t frames) {
  auto* instance = static_cast<plugin_instance*>(handle);
  if (!instance || std::ranges::count(std::span(instance->ports, all_ports(instance->definition)), nullptr)) {
    return log_invalid_call(nullptr, __func__);
  }
  const plugin_definition& plugin = instance->definition;
  if (plugin.update && (take_changed_controls(*instance) || instance->needs_update) &&
      !plugin.update(plugin.user_data, instance->max_block_length, instance->controls, plugin.control_inputs,
                     plugin.sample_rate)) {
    syslog(LOG_ERR, "LV2: Failed to update plugin with new control values");
  }
  instance->needs_update = false;
  if (frames > 0) plugin.run(plugin.user_data, instance->ports, instance->ports + plugin.audio_inputs, frames);
}

void plugin_instance_cleanup(LV2_Handle handle) {
  auto* instance = static_cast<plugin_instance*>(handle);
  if (!instance) return log_invalid_call(nullptr, __func__);
  if (instance->definition.cleanup) instance->definition.cleanup(instance->definition.user_data);
  plugin_instance_free(instance);
}
