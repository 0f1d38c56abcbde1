// An instance of the Exaudio plug-ins: steers the kit by the host's controls, and cuts the host's blocks to the kit's.
// The host calls it from one thread at a time. Only a start of the kit allocates.
#pragma once

#include <array>
#include <atomic>
#include <string>
#include <vector>

#include "tonecore/plugins/suppress/ports.h"

namespace tonecore::suppress {

class Suppressor {
 public:
  static constexpr int sample_rate = 48000;

  // With more than one block, "Active Config" switches between them while it runs.
  explicit Suppressor(std::vector<std::string> parameter_blocks) : blocks_(std::move(parameter_blocks)) {}
  ~Suppressor() { deactivate(); }

  void connect_port(unsigned long index, LADSPA_Data* data);
  void activate();
  void run(unsigned long frames);
  void deactivate();

 private:
  void read_active_config();
  void start_kit();
  void send_changed_controls();
  void clear_stage();
  void run_whole_blocks(unsigned long frames);
  void run_delayed(unsigned long frames);

  const std::vector<std::string> blocks_;
  std::array<LADSPA_Data*, port::count> ports_{};
  std::array<LADSPA_Data, port::count> sent_;  // not a number: the kit hasn't heard of it
  std::atomic<int> spillover_ = 0;
  std::atomic<std::uint32_t> active_block_ = 0, applied_block_ = 0;
  exaudio_process_state kit_{};
  bool kit_runs_ = false;

  // For each audio port. The inputs' fill up as the outputs' are given out; when all is pending, the kit takes a turn.
  std::array<std::array<LADSPA_Data, EXAUDIO_FRAMES>, port::spillover> staged_{};
  unsigned long pending_ = EXAUDIO_FRAMES;
};

}  // namespace tonecore::suppress
