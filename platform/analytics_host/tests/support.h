// What the tests of the plug-ins share. They run as on the site: with the tone model in its place, a bus that names the
// chip, and metrics on.
#pragma once

#include <gmock/gmock.h>

#include "platform/analytics_host/instance.h"

namespace platform::analytics_host {

inline const Items all_tones{{"classes", "[Tone500 Tone1000 Tone2000 Tone4000]"}, {"preview", "true"}};
inline constexpr char models_folder[] = "/usr/share/earmodel/models/";

// A file of an operation's name in there makes the inference service fail.
std::string faults_folder();

// A correction that is only this FIR filter.
Items correction(const std::string& taps = "[1]");

// Loaded, and started with its usual format.
std::unique_ptr<Instance> started(const std::string& kind);

int set(Instance& instance, const char* json);
std::string text_of(const Json& value);
// Null, and true or false, as NaN, 1 and 0.
double item(Instance& instance, const char* event, const char* key);

// What the plug-ins log while the function runs.
std::string logged_by(const std::function<void()>& function);

// A sound that goes on from buffer to buffer.
struct Sound {
  unsigned rate = 48000;
  std::size_t buffer_frames = 512;
  long frames = 0;

  // A frequency of 0 is white noise. Calls `after` for each buffer, with the seconds since this part began.
  void play(
      Instance& instance, double seconds, double frequency, double amplitude,
      const std::function<void(double)>& after = [](double) {});
};

}  // namespace platform::analytics_host
