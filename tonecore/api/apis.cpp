#include "tonecore/api/apis.h"

#include <array>
#include <span>
#include <utility>

#include "tonecore/api/bands.h"
#include "tonecore/api/capability_lines.h"
#include "tonecore/common/lists.h"

namespace tonecore {
namespace {

using Table = da_vtable;
using Capabilities = da_capabilities;

template <auto... members>
bool has(const Table& table) {
  return (... && (table.*members));
}

template <class T>
void discard(T*& memory) {
  std::free(std::exchange(memory, nullptr));
}
void discard(pk_list*& list) { pk_list_free(std::exchange(list, nullptr)); }

void take_equalizers(Table& table, const Table& later) {
  table.eq_write_band = later.eq_write_band;
  table.sample_rate = later.sample_rate;
  for (const auto bands : bands_of_block) table.*bands = later.*bands;
}

template <auto backend, auto set>
constexpr Api a_switch{
    .is_offered = has<backend>,
    .save = api_conf_save_generic_enabled,
    .load = api_conf_load_generic_enabled,
    .apply = [](const da_port* port, const da_api_data& data) { return set(port, data.enabled); },
};

template <auto backend, auto set, auto range, auto capability>
constexpr Api a_reference{
    .is_offered = has<backend>,
    .save = api_conf_save_generic_gain,
    .load = api_conf_load_generic_gain,
    .apply = [](const da_port* port, const da_api_data& data) { return set(port, data.gain); },
    .describe = [](const Table& table, Capabilities& port) { port.*capability = table.*range; },
    .print = [](const Capabilities& port) { print_gains(port.*capability); },
};

template <auto bands, auto set, auto capability>
constexpr Api an_equalizer{
    .is_offered = has<&Table::eq_write_band, bands>,
    .save = eq_save,
    .load = eq_load,
    .apply = [](const da_port* port,
                const da_api_data& data) { return set(port, &data.eq.bands, data.eq.count, &data.eq.enabled); },
    .release = [](da_api_data& data) { discard(data.eq.bands); },
    .describe = [](const Table& table, Capabilities& port) { port.*capability = eq_capabilities(table.*bands); },
    .print = [](const Capabilities& port) { print_equalizer(port.*capability); },
};

constexpr Api levels{
    .is_offered = has<&Table::get_levels>,
    .describe = [](const Table& table, Capabilities& port) { std::ranges::copy(table.level_types, port.level_types); },
    .print = [](const Capabilities& port) { print_choices(port.level_types, da_strlevel_type); },
};

constexpr Api sound_profile{
    .is_offered =
        [](const Table& table) {
          return table.set_enhancement || has<&Table::eq_write_band, &Table::sound_profile_eq_bands>(table);
        },
    .save = sp_save,
    .load = sp_load,
    .apply = [](const da_port* port,
                const da_api_data& data) { return da_set_sound_profile_1(port, data.sound_profile); },
    .release = [](da_api_data& data) { discard(data.sound_profile); },
    .describe =
        [](const Table& table, Capabilities& port) {
          port.sound_profile_eq = eq_capabilities(table.sound_profile_eq_bands);
          sp_get_enhancements(&port.enhancements);
        },
    .print = print_enhancements,
    .fill_gaps =
        [](Table& table, const Table& later) {
          if (!table.sound_profile_eq_bands) take_equalizers(table, later);
          if (!table.set_enhancement) table.set_enhancement = later.set_enhancement;
        },
};

constexpr Api aec{
    .is_offered = [](const Table& table) { return table.set_aec_half_duplex || table.set_aec_full_duplex; },
    .save = aec_save,
    .load = aec_load,
    .apply = [](const da_port* port,
                const da_api_data& data) { return da_set_aec_1(port, data.aec.duplex, data.aec.enabled); },
    .describe =
        [](const Table& table, Capabilities& port) {
          port.aec_duplex[DA_DUPLEX_HALF] = table.set_aec_half_duplex != nullptr;
          port.aec_duplex[DA_DUPLEX_FULL] = table.set_aec_full_duplex != nullptr;
        },
    .print = [](const Capabilities& port) { print_choices(port.aec_duplex, da_strduplex_mode); },
    .fill_gaps =
        [](Table& table, const Table& later) {
          if (!table.set_aec_half_duplex) table.set_aec_half_duplex = later.set_aec_half_duplex;
          if (!table.set_aec_full_duplex) table.set_aec_full_duplex = later.set_aec_full_duplex;
        },
};

constexpr Api tone_generator{
    .is_offered = has<&Table::set_tone_generator>,
    .describe =
        [](const Table& table, Capabilities& port) {
          port.tone_generator_freq_range = table.tone_generator_freq_range;
          port.tone_generator_gain_range = table.tone_generator_gain_range;
          port.tone_generator_mute = table.tone_generator_mute;
        },
    .print = print_tone_generator,
};

constexpr Api amplifier_gain{
    .is_offered = has<&Table::set_amp_gain>,
    .save = amp_gain_save,
    .load = amp_gain_load,
    .apply = [](const da_port* port, const da_api_data& data) { return da_set_amp_gain_1(port, data.amplifier.gain); },
    .release = [](da_api_data& data) { discard(data.amplifier.poe_offsets); },
    .describe = [](const Table& table, Capabilities& port) { port.amp_gain_range = table.amp_gain_range; },
    .print = [](const Capabilities& port) { print_gains(port.amp_gain_range); },
};

constexpr Api mixer_mode{
    .is_offered = has<&Table::set_mixer_mode>,
    .save = mixer_save,
    .load = mixer_load,
    .apply =
        [](const da_port* port, const da_api_data& data) {
          return da_set_mixer_mode_1(port, data.mixer.channels, data.mixer.gains, data.mixer.count);
        },
    .release =
        [](da_api_data& data) {
          discard(data.mixer.channels);
          discard(data.mixer.gains);
        },
    .describe =
        [](const Table& table, Capabilities& port) {
          port.mixer_channels = table.mixer_channels;
          port.mixer_gain_range = table.mixer_gain_range;
        },
    .print = print_mixer,
};

constexpr Api supported_frequency_range{
    .is_offered = has<&Table::set_supp_freq_range>,
    .save = supp_freq_range_save,
    .load = supp_freq_range_load,
    .apply =
        [](const da_port* port, const da_api_data& data) {
          return da_set_supp_freq_range_1(port, data.supp_freq_range.low, data.supp_freq_range.high);
        },
    .describe = [](const Table& table, Capabilities& port) { port.supp_freq_range = table.supp_freq_range; },
    .print = [](const Capabilities& port) { print_frequencies(port.supp_freq_range); },
};

// Reaches the backend with the sound profile.
constexpr Api enhancement_eq{
    .is_offered = has<&Table::eq_write_band, &Table::enhancement_eq_bands>,
    .save = sp_enhancement_eq_save,
    .load = sp_enhancement_eq_load,
    .release = [](da_api_data& data) { discard(data.enhancement_eqs); },
    .describe = [](const Table& table,
                   Capabilities& port) { port.enhancement_eq = eq_capabilities(table.enhancement_eq_bands); },
    .print = [](const Capabilities& port) { print_equalizer(port.enhancement_eq); },
};

constexpr Api vereviz_eq{
    .is_offered = has<&Table::eq_write_band, &Table::vereviz_eq_bands>,
    .save = vereviz_eq_save,
    .load = vereviz_eq_load,
    .apply =
        [](const da_port* port, const da_api_data& data) {
          return da_set_vereviz_eq_1(port, &data.vereviz_eq.banks, &data.vereviz_eq.enabled, &data.vereviz_eq.legacy);
        },
    .release = [](da_api_data& data) { discard(data.vereviz_eq.banks); },
    .describe =
        [](const Table& table, Capabilities& port) {
          port.vereviz_eq_banks = table.vereviz_eq_banks;
          port.vereviz_eq_bands = table.vereviz_eq_bands;
          port.vereviz_eq_headroom_range = table.vereviz_eq_headroom_range;
        },
    .print = print_filter_banks,
};

constexpr Api crossover{
    .is_offered =
        [](const Table& table) {
          return has<&Table::eq_write_band, &Table::xo_eq_bands>(table) || table.set_xo_gain || table.set_xo_delay;
        },
    .load = xo_load,
    .apply = [](const da_port* port,
                const da_api_data& data) { return da_set_xo_1(port, data.xo.channels, data.xo.count); },
    .release =
        [](da_api_data& data) {
          for (auto& channel : std::span(data.xo.channels, std::exchange(data.xo.count, 0))) discard(channel.bands);
          discard(data.xo.channels);
        },
    .describe =
        [](const Table& table, Capabilities& port) {
          port.xo_eq = eq_capabilities(table.xo_eq_bands);
          port.xo_gain_range = table.xo_gain_range;
          port.xo_delay_range = table.xo_delay_range;
        },
    .print = print_crossover,
    .fill_gaps =
        [](Table& table, const Table& later) {
          if (!table.set_xo_gain) {
            table.set_xo_gain = later.set_xo_gain;
            table.xo_gain_range = later.xo_gain_range;
          }
          if (!table.xo_eq_bands) take_equalizers(table, later);
          if (!table.set_xo_delay) {
            table.set_xo_delay = later.set_xo_delay;
            table.xo_sample_rate = later.xo_sample_rate;
            table.xo_delay_range = later.xo_delay_range;
          }
        },
};

constexpr Api connection_mode{
    .is_offered = has<&Table::set_connection_mode>,
    .save = connection_mode_save,
    .load = connection_mode_load,
    .apply = [](const da_port* port,
                const da_api_data& data) { return da_set_connection_mode_1(port, data.connection_mode); },
};

constexpr Api speaker_reference{
    .is_offered = has<&Table::set_speaker_ref>,
    .save = speaker_ref_save,
    .load = speaker_ref_load,
    .apply = [](const da_port* port,
                const da_api_data& data) { return da_set_speaker_ref_1(port, data.speaker_ref, DA_CHANNEL_COUNT); },
};

constexpr Api bypass_mode{
    .is_offered = has<&Table::set_bypass_mode>,
    .describe = [](const Table& table,
                   Capabilities& port) { std::copy_n(table.bypass_modes, DA_BYPASS_COUNT, port.bypass_modes); },
    .print = [](const Capabilities& port) { print_choices(port.bypass_modes, da_strbypass_mode); },
};

// By da_api.
constexpr std::array apis{
    levels,
    an_equalizer<&Table::compensation_eq_bands, da_set_int_eq_1, &Capabilities::compensation_eq>,
    an_equalizer<&Table::eq_bands, da_set_eq_1, &Capabilities::eq>,
    sound_profile,
    aec,
    tone_generator,
    a_switch<&Table::set_dp, da_set_dp_1>,
    a_switch<&Table::set_nc, da_set_nc_1>,
    a_switch<&Table::set_wnc, da_set_wnc_1>,
    a_reference<&Table::set_loudness_ref, da_set_loudness_ref_1, &Table::loudness_ref_range,
                &Capabilities::loudness_ref_range>,
    a_switch<&Table::set_loopback_mode, da_set_loopback_mode_1>,
    a_switch<&Table::set_mic_loopback_mode, da_set_mic_loopback_mode_1>,
    amplifier_gain,
    Api{.is_offered = has<&Table::print_debug>},
    mixer_mode,
    supported_frequency_range,
    a_reference<&Table::set_noise_ref, da_set_noise_ref_1, &Table::noise_ref_range, &Capabilities::noise_ref_range>,
    enhancement_eq,
    vereviz_eq,
    an_equalizer<&Table::protection_eq_bands, da_set_protection_eq_1, &Capabilities::protection_eq>,
    crossover,
    connection_mode,
    speaker_reference,
    bypass_mode,
};
static_assert(apis.size() == DA_API_COUNT);

}  // namespace

const Api& row_of(da_api api) { return apis.at(api); }

}  // namespace tonecore
