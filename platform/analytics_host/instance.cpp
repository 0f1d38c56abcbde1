#include "platform/analytics_host/instance.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <spa/param/props.h>

#include "analytics/spa/pods.h"

namespace platform::analytics_host {

namespace {

using analytics::spa::Pair;
using analytics::spa::ParamWalk;
using analytics::spa::Value;

class Dictionary {
 public:
  explicit Dictionary(const Items& items) {
    for (const auto& [key, value] : items) items_.push_back({key.c_str(), value.c_str()});
    dictionary_ = {0, static_cast<uint32_t>(items_.size()), items_.data()};
  }
  const spa_dict* get() const { return &dictionary_; }

 private:
  std::vector<spa_dict_item> items_;
  spa_dict dictionary_;
};

class Pod {
 public:
  Pod() { spa_pod_builder_init(&builder, bytes_, sizeof bytes_); }
  Pod(const Pod&) = delete;

  const spa_pod* build_struct(auto&& fill) {
    spa_pod_frame frame;
    spa_pod_builder_push_struct(&builder, &frame);
    fill();
    return static_cast<const spa_pod*>(spa_pod_builder_pop(&builder, &frame));
  }

  spa_pod_builder builder;

 private:
  alignas(8) std::byte bytes_[8192];
};

std::vector<Pair> pairs_of(const spa_pod* pod) {
  std::vector<Pair> pairs;
  if (auto walk = ParamWalk::of(pod))
    while (const auto pair = walk->next<int32_t, int64_t, float, bool, std::string_view>()) pairs.push_back(*pair);
  return pairs;
}

Json to_json(const spa_pod* pod) {
  Json object = jansson_support::object();
  for (const auto& [key, value] : pairs_of(pod)) {
    Json made = std::visit([](auto plain) { return jansson_support::make(plain); }, value);
    jansson_support::set(object, key.data(), made ? std::move(made) : Json(json_null()));
  }
  return object;
}

Value to_value(const json_t* value, const Value& present) {
  if (json_is_boolean(value)) return json_is_true(value);
  if (json_is_string(value)) return json_string_value(value);
  if (!json_is_integer(value) || std::holds_alternative<float>(present))
    return static_cast<float>(json_number_value(value));
  if (std::holds_alternative<int64_t>(present)) return int64_t{json_integer_value(value)};
  return static_cast<int32_t>(json_integer_value(value));
}

}  // namespace

PipeWire::PipeWire() {
  const auto own = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../lib/spa-0.2";
  setenv("SPA_PLUGIN_DIR", (own.string() + ":" SYSTEM_PLUGINS).c_str(), false);
  pw_init(nullptr, nullptr);
}

spa_soundsense_audio_info mono_format(unsigned rate, std::string_view source, std::string_view input) {
  spa_soundsense_audio_info format{{SPA_AUDIO_FORMAT_F32, 0, rate, 1, {SPA_AUDIO_CHANNEL_MONO}}};
  source.copy(format.source_name, sizeof format.source_name - 1);
  input.copy(format.input_name, sizeof format.input_name - 1);
  return format;
}

std::unique_ptr<Instance> Instance::load(const std::string& kind, const Items& properties) {
  const std::string library = "hear/libspa-hear-" + (kind == "classification" ? "classify" : kind);
  std::string type = SPA_TYPE_INTERFACE_SoundSense_BASE;
  for (const unsigned char letter : kind) type += static_cast<char>(std::toupper(letter));

  spa_support support[16];
  const uint32_t count = pw_get_support(support, std::size(support));
  base::Owned<spa_handle, pw_unload_spa_handle> handle(pw_load_spa_handle(
      library.c_str(), ("soundsense." + kind).c_str(), Dictionary(properties).get(), count, support));
  void* interface = nullptr;
  if (!handle || spa_handle_get_interface(handle.get(), type.c_str(), &interface) != 0) return nullptr;
  std::unique_ptr<Instance> instance(new Instance);
  instance->handle_ = std::move(handle);
  instance->interface_ = static_cast<spa_soundsense*>(interface);
  return instance;
}

int Instance::start(const spa_soundsense_audio_info& format, const Items& config) {
  format_ = format;
  const int result = methods().init(object(), &format_, Dictionary(config).get());
  return result == 0 && methods().activate ? methods().activate(object()) : result;
}

void Instance::process(std::span<const float> mono_samples) {
  const auto size = static_cast<uint32_t>(mono_samples.size_bytes());
  spa_chunk chunk{.size = size, .stride = sizeof(float)};
  spa_data data{
      .type = SPA_DATA_MemPtr, .maxsize = size, .data = const_cast<float*>(mono_samples.data()), .chunk = &chunk};
  spa_buffer buffer{.n_datas = 1, .datas = &data};
  process(&buffer);
}

int Instance::set_params(json_t* values) {
  Pod before, after;
  const auto present = pairs_of(before.build_struct([&] { methods().get_params(object(), &before.builder); }));
  return methods().set_params(object(), after.build_struct([&] {
    const char* key;
    json_t* value;
    json_object_foreach(values, key, value) {
      const auto known = std::ranges::find(present, key, &Pair::key);
      analytics::spa::append_pair(after.builder,
                                  {key, to_value(value, known != present.end() ? known->value : Value())});
    }
  }));
}

Json Instance::params() {
  Pod pod;
  return to_json(pod.build_struct([&] { methods().get_params(object(), &pod.builder); }));
}

Json Instance::events() { return read_events(false); }
Json Instance::changed_events() { return read_events(true); }

Json Instance::read_events(bool only_changed) {
  Json events = jansson_support::object();
  const int count = methods().enum_events(object(), 0, nullptr, nullptr);
  last_events_.resize(std::max(count, 0));
  for (int index = 0; index < count; ++index) {
    Pod room;
    spa_pod* event = nullptr;
    methods().enum_events(object(), index, &event, &room.builder);
    if (!event) continue;
    const std::string_view bytes(reinterpret_cast<const char*>(event), SPA_POD_SIZE(event));
    if (only_changed && last_events_[index] == bytes) continue;
    if (only_changed) last_events_[index] = bytes;
    const spa_pod_prop* name = spa_pod_find_prop(event, nullptr, SPA_PROP_INFO_name);
    const spa_pod_prop* data = spa_pod_find_prop(event, nullptr, SPA_PROP_INFO_type);
    const char* text = nullptr;
    if (name && data && spa_pod_get_string(&name->value, &text) == 0)
      jansson_support::set(events, text, to_json(&data->value));
  }
  return events;
}

}  // namespace platform::analytics_host
