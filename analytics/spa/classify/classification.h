// The sound classification plug-in: one event per configured class, detected while the model scores it above its
// threshold. The events' indexes follow the configured classes, not the static table: a host goes by their names.
#pragma once

#include "analytics/spa/classify/detection_thread.h"
#include "analytics/spa/factory.h"
#include "analytics/spa/pods.h"

namespace analytics::spa::classify {

class Classification {
 public:
  static const Description description;
  static std::unique_ptr<Classification> create(const Host& host);

  int init(const spa_soundsense_audio_info* info, const spa_dict* config);
  int activate();
  void deactivate();
  int enum_props(std::int32_t index, spa_pod** prop, spa_pod_builder* builder) const;
  int enum_events(std::int32_t index, spa_pod** event, spa_pod_builder* builder) const;
  int get_params(spa_pod_builder* builder) const;
  int set_params(const spa_pod* params);
  void process(const spa_buffer* buffer);

  // The steps of activate and deactivate, which are also exported.
  int audio_buffer_setup();
  int start_dl_thread();
  void stop_dl_thread();
  void cls_teardown_earnet_state();

 private:
  explicit Classification(spa_soundsense& interface) : interface_(interface) {}

  int class_count() const { return static_cast<int>(state_.classes.size()); }
  spa_pod* build_scene_data(spa_pod_builder& builder) const;
  void set_switch(std::string_view key, bool on);
  void compare_format_with_model() const;
  std::size_t append(const spa_buffer& buffer);

  spa_soundsense& interface_;
  bool preview_ = false, scene_data_ = false;
  std::uint32_t status_ = 0;
  spa_soundsense_audio_info format_{};
  cls_dl_state state_;
  std::unique_ptr<Windows> windows_;
  std::unique_ptr<DetectionThread> thread_;  // last, so that it stops first
};

}  // namespace analytics::spa::classify
