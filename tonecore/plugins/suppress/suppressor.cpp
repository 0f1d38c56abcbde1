#include "tonecore/plugins/suppress/suppressor.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdio>

namespace tonecore::suppress {
namespace {

// Toward zero, and defined for every value.
int truncated(double value) { return static_cast<int>(std::fmin(std::fmax(value, INT_MIN), INT_MAX)); }

// `buffer` gives the samples of a connected audio port.
void process_block(exaudio_process_state& kit, const std::array<LADSPA_Data*, port::count>& ports, auto buffer) {
  const auto samples = [&](unsigned long index) { return ports[index] ? buffer(index) : nullptr; };
  for (int input = 0; input < EXAUDIO_INPUTS; ++input) kit.inputs[input] = samples(input);
  for (int output = 0; output < EXAUDIO_OUTPUTS; ++output) kit.outputs[output] = samples(port::first_output + output);
  exaudio_process_proc(&kit);
}

}  // namespace

void Suppressor::connect_port(unsigned long index, LADSPA_Data* data) {
  if (index < ports_.size()) ports_[index] = data;
}

void Suppressor::activate() {
  clear_stage();
  if (ports_[port::active_config]) {
    read_active_config();
  } else {
    active_block_ = 0;
  }
  start_kit();
}

void Suppressor::deactivate() {
  if (kit_runs_) exaudio_process_exit(&kit_);
  kit_runs_ = false;
}

void Suppressor::run(unsigned long frames) {
  if (const LADSPA_Data* spillover = ports_[port::spillover]) spillover_ = sign(*spillover);
  if (blocks_.size() > 1 && ports_[port::active_config]) read_active_config();
  if (active_block_ != applied_block_) start_kit();

  if (!kit_runs_) {
    clear_stage();
    for (auto output = +port::first_output; output < port::spillover; ++output) {
      if (ports_[output]) std::fill_n(ports_[output], frames, 0);
    }
    return;
  }
  send_changed_controls();
  if (spillover_ == 0 && frames % EXAUDIO_FRAMES) spillover_ = 1;
  if (spillover_ == 1) {
    run_delayed(frames);
  } else {
    clear_stage();
    run_whole_blocks(frames);
  }
}

void Suppressor::read_active_config() {
  const int wanted = truncated(*ports_[port::active_config]), last = static_cast<int>(blocks_.size()) - 1;
  if (wanted >= 0 && wanted <= last) {
    active_block_.store(wanted, std::memory_order_release);
  } else {
    std::fprintf(stderr, "Ignoring invalid config value %d for \"Active Config\", input a value between %d and %d\n",
                 wanted, 0, last);
  }
}

void Suppressor::start_kit() {
  deactivate();
  applied_block_ = active_block_.load(std::memory_order_acquire);
  sent_.fill(NAN);
  const std::string& block = blocks_[applied_block_];
  kit_runs_ = exaudio_process_init(&kit_, block.data(), block.size()) == EXAUDIO_OK;
  if (!kit_runs_) {
    std::fprintf(stderr, "Failed to initialize Exaudio with param block (%d bytes)\n", static_cast<int>(block.size()));
  }
}

void Suppressor::send_changed_controls() {
  for (const Parameters& group : kit_parameters) {
    if (!ports_[group.activated_by] || *ports_[group.activated_by] == 0) continue;
    for (std::uint32_t offset = 0; offset < group.count; ++offset) {
      const unsigned long index = group.first_port + offset;
      if (!ports_[index]) continue;
      const LADSPA_Data value = *ports_[index];
      if (value == sent_[index] || (std::isnan(value) && std::isnan(sent_[index]))) continue;
      sent_[index] = value;
      const int code = static_cast<int>(group.first_code + offset);
      const int error = exaudio_process_set_param(&kit_, code, value);
      if (error == EXAUDIO_INVALID_INDEX) {
        std::fprintf(stderr, "Exaudio: Invalid index setting param %d to %f\n", code, value);
      } else if (error) {
        std::fprintf(stderr, "Exaudio undefined error %d when setting param %d to %f\n", error, code, value);
      }
    }
  }
}

// Whenever a run passes it by: what it holds would come out much later.
void Suppressor::clear_stage() {
  staged_ = {};
  pending_ = EXAUDIO_FRAMES;
}

void Suppressor::run_whole_blocks(unsigned long frames) {
  for (unsigned long done = 0; frames - done >= EXAUDIO_FRAMES; done += EXAUDIO_FRAMES) {
    process_block(kit_, ports_, [&](unsigned long index) { return ports_[index] + done; });
  }
}

// Everything goes through the staging buffers, inputs first: a host may pass one buffer as input and output.
void Suppressor::run_delayed(unsigned long frames) {
  for (unsigned long done = 0; done < frames;) {
    if (pending_ == EXAUDIO_FRAMES) {
      process_block(kit_, ports_, [&](unsigned long index) { return staged_[index].data(); });
      pending_ = 0;
    }
    const unsigned long part = std::min(frames - done, EXAUDIO_FRAMES - pending_);
    for (unsigned long index = 0; index < staged_.size(); ++index) {
      if (!ports_[index]) continue;
      LADSPA_Data *hosts = ports_[index] + done, *ours = staged_[index].data() + pending_;
      if (index < port::first_output) {
        std::copy_n(hosts, part, ours);
      } else {
        std::copy_n(ours, part, hosts);
      }
    }
    pending_ += part;
    done += part;
  }
}

}  // namespace tonecore::suppress
