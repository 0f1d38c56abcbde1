// One plug-in as its host holds it. `process` may be called on a thread of its own, all else on one other.
#pragma once

#include <map>
#include <pipewire/pipewire.h>
#include <span>
#include <vector>

#include "analytics/spa/soundsense.h"
#include "jansson_support/jansson_support.h"

namespace platform::analytics_host {

using Items = std::map<std::string, std::string>;
using jansson_support::Json;

// PipeWire's library, for as long as there are instances. Unless SPA_PLUGIN_DIR is set, plug-ins are looked for in
// ../lib/spa-0.2 from this program, and then where PipeWire has its own.
class PipeWire {
 public:
  PipeWire();
  PipeWire(const PipeWire&) = delete;
  ~PipeWire() { pw_deinit(); }
};

// Mono floats.
spa_soundsense_audio_info mono_format(unsigned rate, std::string_view source = "AudioDevice0Input0",
                                      std::string_view input = "internal");

class Instance {
 public:
  // "level", "spl", "aad" or "classification". Null when the plug-in is missing or refuses its properties.
  static std::unique_ptr<Instance> load(const std::string& kind, const Items& properties = {});
  Instance(const Instance&) = delete;

  // `init` and `activate`, with the result of the first that fails. Clearing the handle undoes both.
  int start(const spa_soundsense_audio_info& format, const Items& config = {});

  void process(spa_buffer* buffer) { methods().process(object(), buffer); }
  void process(std::span<const float> mono_samples);

  // Objects of keys and values. A number takes the type that the plug-in reports for its key.
  int set_params(json_t* values);
  Json params();
  // Names and data. What is not a finite number is null.
  Json events();
  Json changed_events();  // since the last call

  const char* name() const { return interface_->name; }
  // For calls beside those above.
  spa_handle& handle() { return *handle_; }
  spa_soundsense& interface() { return *interface_; }
  const spa_soundsense_methods& methods() {
    return *static_cast<const spa_soundsense_methods*>(interface_->iface.cb.funcs);
  }
  void* object() { return interface_->iface.cb.data; }

 private:
  Instance() = default;
  Json read_events(bool only_changed);

  spa_soundsense_audio_info format_{};  // a plug-in may keep its address
  base::Owned<spa_handle, pw_unload_spa_handle> handle_;
  spa_soundsense* interface_ = nullptr;
  std::vector<std::string> last_events_;  // as PODs
};

}  // namespace platform::analytics_host
