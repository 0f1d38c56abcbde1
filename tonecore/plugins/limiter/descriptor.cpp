// The limiter as an LV2 plug-in. lv2-dyn-limiter.ttl tells hosts of the same ports.
#include <algorithm>
#include <plugin_instance.h>
#include <syslog.h>

#include "base/owned.h"
#include "limiter.h"

namespace {

constexpr double longest_lookahead = 100;  // ms
enum Control { threshold, lookahead, attack, release, control_count };

bool update(void* self, size_t max_block_length, const float* controls, size_t, double sample_rate) {
  const limiter_settings settings{
      .sample_rate = sample_rate,
      .max_block_length = max_block_length,
      .threshold = controls[threshold],
      .lookahead = std::min<double>(controls[lookahead], longest_lookahead),
      .attack = controls[attack],
      .release = controls[release],
  };
  return limiter_update(static_cast<limiter*>(self), &settings, false);
}

void run(void* self, const float* const* inputs, float* const* outputs, size_t frames) {
  if (!limiter_process(static_cast<limiter*>(self), inputs[0], inputs[1], outputs[0], outputs[1], frames)) {
    syslog(LOG_ERR, "lv2-dyn-limiter: Failed to process limiter");
  }
}

// Takes all the memory that any controls can ask for, so that no run has to.
bool reserve(limiter* self, double sample_rate, size_t max_block_length) {
  const limiter_settings largest{sample_rate, max_block_length, 0, longest_lookahead};
  const limiter_settings at_first{sample_rate, max_block_length};
  return limiter_update(self, &largest, true) && limiter_update(self, &at_first, true);
}

LV2_Handle instantiate(const LV2_Descriptor*, double sample_rate, const char*, const LV2_Feature* const* features) {
  const auto fail = [] {
    syslog(LOG_ERR, "lv2-dyn-limiter: Failed to create Limiter instance in plugin");
    return nullptr;
  };
  const limiter_settings settings{sample_rate};
  base::Owned<limiter, limiter_free> self(limiter_new(&settings));
  if (!self) return fail();

  const plugin_definition definition{
      .name = "lv2-dyn-limiter",
      .user_data = self.get(),
      .sample_rate = sample_rate,
      .audio_inputs = 2,
      .audio_outputs = 2,
      .control_inputs = control_count,
      .run = run,
      .update = update,
      .cleanup = [](void* self) { limiter_free(static_cast<limiter*>(self)); },
  };
  base::Owned<plugin_instance, plugin_instance_free> instance(plugin_instance_new(&definition, features));
  if (!instance) return nullptr;
  if (!reserve(self.get(), sample_rate, instance->max_block_length)) return fail();
  self.release();  // the instance's cleanup frees it
  return instance.release();
}

constexpr LV2_Descriptor descriptor{
    .URI = "file://lv2-plugins-dyn/lv2-dyn-limiter",
    .instantiate = instantiate,
    .connect_port = plugin_instance_connect_port,
    .activate = plugin_instance_activate,
    .run = plugin_instance_run,
    .cleanup = plugin_instance_cleanup,
};

}  // namespace

const LV2_Descriptor* lv2_descriptor(uint32_t index) { return index == 0 ? &descriptor : nullptr; }
