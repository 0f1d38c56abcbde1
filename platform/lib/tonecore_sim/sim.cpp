// The backend "sim" stands for the device's sound chip: two outputs and one input of two channels, with every API but
// echo cancelling. It makes no sound and writes down what it is told.
//
// Its "device" in the product description is a folder. There, `told` gets a line for each call, such as
// "set_nc d0o1 1"; and a call is refused when its line begins with one of the lines of `refuse`.
#include <da_vtable.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <map>
#include <span>

#include "base/file_descriptor.h"
#include "base/files.h"
#include "base/text.h"

namespace {

constexpr int sample_rate = 48000;
constexpr std::size_t channels = 2;
constexpr double silence = -120;  // dB

std::string folder;
std::map<std::string, double> tones;  // the level of each port's generator

std::string name_of(const da_port& port) {
  std::string name;
  for (const auto& [letter, number] :
       {std::pair{'d', port.device}, {'o', port.output}, {'i', port.input}, {'c', port.channel}}) {
    if (number >= 0) name += letter + std::to_string(number);
  }
  return name;
}

bool is_refused(std::string_view line) {
  const std::string refused = base::read_file(folder + "/refuse").value_or("");
  for (const std::string_view start : base::split(refused, '\n')) {
    if (!start.empty() && line.starts_with(start)) return true;
  }
  return false;
}

da_error write_down(const std::string& line) {
  if (is_refused(line)) return DA_ERROR_INTERNAL;
  const base::FileDescriptor told(::open((folder + "/told").c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644));
  return told && base::write_all(told.get(), line + '\n') ? DA_OK : DA_ERROR_INTERNAL;
}

std::string word(bool flag) { return flag ? " 1" : " 0"; }
std::string word(double number) { return fmt::format(" {:.10g}", number); }
std::string word(const auto& value) { return fmt::format(" {}", value); }

da_error told(const char* function, const da_port* port, const auto&... arguments) noexcept {
  return write_down(((function + word(name_of(*port))) + ... + word(arguments)));
}

da_error init(const da_port* port, const char* device) {
  if (!device) return DA_ERROR_INVALID_ARGUMENT;
  folder = device;
  return told("init", port);
}

da_error set_tone_generator(const da_port* port, bool enabled, bool mute, int frequency, double gain) {
  const da_error error = told("set_tone_generator", port, enabled, mute, frequency, gain);
  if (!error) tones[name_of(*port)] = enabled && !mute ? gain : silence;
  return error;
}

// All that it ever hears is the port's own generator.
da_error get_levels(const da_port* port, int type, bool processed, double** levels, size_t* count) {
  if (const da_error error = told("get_levels", port, type, processed)) return error;
  const auto tone = tones.find(name_of(*port));
  const double level = tone == tones.end() ? silence : tone->second;
  *count = da_port_has_state(port, DA_PORT_CHANNEL) ? 1 : channels;
  *levels = static_cast<double*>(std::calloc(*count, sizeof(double)));
  if (!*levels) return DA_ERROR_INTERNAL;
  std::fill_n(*levels, *count, type == DA_LEVEL_HEADROOM ? -level : level);
  return DA_OK;
}

da_error set_mixer_mode(const da_port* port, const int32_t* ids, const double* gains, size_t count) {
  std::string line = "set_mixer_mode" + word(name_of(*port));
  for (std::size_t index = 0; index < count; ++index) line += fmt::format(" {}:{:.2f}", ids[index], gains[index]);
  return write_down(line);
}

da_error notify(const da_port* port, const da_property_notification* notification) {
  constexpr const char* names[]{"notify_gain", "notify_mute", "notify_connection_type", "notify_two_way"};
  const auto& value = notification->value;
  return told(names[notification->property], port,
              notification->value_type == DA_VALUE_DOUBLE ? value.real : value.integer);
}

void offer_equalizers(da_vtable& table) {
  table.eq_write_band = [](const da_port* port, da_eq_block block, size_t bank, size_t band, const double* c) {
    return told("eq_write_band", port, block, bank, band, c[0], c[1], c[2], c[3], c[4]);
  };
  table.sample_rate = sample_rate;
  table.eq_bands = 8;
  table.compensation_eq_bands = table.sound_profile_eq_bands = 4;
  table.enhancement_eq_bands = table.protection_eq_bands = 2;
  table.vereviz_eq_bands = 3;
  table.vereviz_eq_banks = 2;
  table.vereviz_eq_headroom_range = da_range_double_with_step(0, 3, 12);
  table.set_enhancement = [](const da_port* port, const char* name) { return told("set_enhancement", port, name); };
}

void offer_crossover(da_vtable& table) {
  table.xo_channels = channels;
  table.xo_eq_bands = 2;
  table.set_xo_gain = [](const da_port* port, bool inverted, double gain) {
    return told("set_xo_gain", port, inverted, gain);
  };
  table.xo_gain_range = da_range_double(-24, 6);
  table.set_xo_delay = [](const da_port* port, int samples, double microseconds) {
    return told("set_xo_delay", port, samples, microseconds);
  };
  table.xo_sample_rate = sample_rate;
  table.xo_delay_range = da_range_double(0, 5000);
}

void offer_gains_and_switches(da_vtable& table) {
  table.set_dp = [](const da_port* port, bool on) { return told("set_dp", port, on); };
  table.set_nc = [](const da_port* port, bool on) { return told("set_nc", port, on); };
  table.set_wnc = [](const da_port* port, bool on) { return told("set_wnc", port, on); };
  table.set_loopback_mode = [](const da_port* port, bool on) { return told("set_loopback_mode", port, on); };
  table.set_mic_loopback_mode = [](const da_port* port, bool on) { return told("set_mic_loopback_mode", port, on); };
  table.set_loudness_ref = [](const da_port* port, double gain) { return told("set_loudness_ref", port, gain); };
  table.set_noise_ref = [](const da_port* port, double gain) { return told("set_noise_ref", port, gain); };
  table.loudness_ref_range = table.noise_ref_range = da_range_double(-60, 20);
  table.set_amp_gain = [](const da_port* port, const da_amp_gain* amplifier) {
    return told("set_amp_gain", port, amplifier->gain, amplifier->mute);
  };
  table.amp_gain_range = da_range_double(-40, 12);
}

void offer_routing(da_vtable& table) {
  table.set_mixer_mode = set_mixer_mode;
  table.mixer_channels = channels;
  table.mixer_gain_range = da_range_double(-60, 0);
  table.set_supp_freq_range = [](const da_port* port, int low, int high) {
    return told("set_supp_freq_range", port, low, high);
  };
  table.supp_freq_range = da_range_int(20, 20000);
  table.set_connection_mode = [](const da_port* port, int mode) { return told("set_connection_mode", port, mode); };
  table.set_speaker_ref = [](const da_port* port, const bool* flags, size_t count) {
    return told("set_speaker_ref", port, fmt::format("{:d}", fmt::join(std::span(flags, count), " ")));
  };
  table.speaker_ref_channels = channels;
}

void offer_measuring(da_vtable& table) {
  table.get_levels = get_levels;
  table.level_types[DA_LEVEL_FLAT] = table.level_types[DA_LEVEL_HEADROOM] = true;
  table.set_tone_generator = set_tone_generator;
  table.tone_generator_freq_range = da_range_int(20, 20000);
  table.tone_generator_gain_range = da_range_double(-60, 0);
  table.tone_generator_mute = true;
  table.set_bypass_mode = [](const da_port* port, bool on, int mode) {
    return told("set_bypass_mode", port, on, mode);
  };
  table.bypass_modes[DA_BYPASS_ALL] = true;
  table.print_debug = [](const da_port* port) { return told("print_debug", port); };
}

}  // namespace

int da_vtable_export(const da_port* port, da_vtable* table) {
  da_init_vtable(table);
  table->name = "sim";
  table->num_outputs = 2;
  table->num_inputs = 1;
  table->num_channels = channels;
  table->init = init;
  table->post_init = [] { return write_down("post_init"); };
  table->deinit = [] { write_down("deinit"); };
  std::fill_n(table->notify, DA_PROPERTY_POE_CLASS, notify);
  for (const auto offer : {offer_equalizers, offer_gains_and_switches, offer_routing, offer_measuring}) offer(*table);
  if (da_port_has_state(port, DA_PORT_OUTPUT) && !da_port_has_state(port, DA_PORT_CHANNEL)) offer_crossover(*table);
  return 0;
}
