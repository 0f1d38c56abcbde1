// The model, the configured classes and their results: what the control thread, the audio thread and the detection
// thread of one instance share. What is not atomic changes only while the detection thread is stopped and the audio
// thread is kept out.
#pragma once

#include <atomic>
#include <deque>
#include <earnet.h>
#include <spa/utils/dict.h>
#include <string>

#include "analytics/spa/classify/coughs.h"
#include "base/owned.h"

namespace analytics::spa::classify {

// One word, so that nobody sees half of it.
struct alignas(8) cls_result {
  float confidence = 0;
  std::uint32_t detected = 0;
};
static_assert(std::atomic<cls_result>::is_always_lock_free);

struct SoundClass {
  std::string name, prop_key, metric;
  int model_index;
  float threshold;
  std::atomic<bool> enabled = true;
  std::atomic<cls_result> thread_result{};  // written by the detection thread,
  std::atomic<cls_result> result{};         // and copied with each buffer to where the host reads it
};

struct cls_dl_state {
  static constexpr std::uint32_t windows_after_speaker = 4;

  base::Owned<earnet_detector_settings, earnet_detector_delete_settings> settings;
  base::Owned<earnet_detector, earnet_detector_delete> detector;
  std::deque<SoundClass> classes;
  bool coughing_fit = false;  // "CoughingFit" stands for the model's "Cough"

  std::atomic<bool> internal_speaker = false;
  std::atomic<std::uint32_t> holdoff = 0;  // windows still to skip, for the room's echo
  std::atomic<std::int32_t> coughing_fit_duration = 30, number_of_coughs = 4;
  CoughHistory coughs;
};

// 0, or -1 after a log line. All on the control thread.
extern "C" {
int init_detector_settings(cls_dl_state* state, const spa_dict* config);
void free_detector_settings(cls_dl_state* state);
int init_detector(cls_dl_state* state);
void free_detector(cls_dl_state* state);
// Asks the bus until it has answered once. Leaves `name` alone when it doesn't.
void get_chip_name(const char** name);
}

}  // namespace analytics::spa::classify
