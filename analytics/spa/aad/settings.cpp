#include "analytics/spa/aad/settings.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "analytics/common/assertion.h"
#include "analytics/common/mix_hash.h"

namespace analytics::spa::aad {

namespace {

struct Prototype {
  float short_term, long_term, threshold, report_interval;
  std::int32_t weighting_index;
  std::uint8_t trigger_index, hold_blocks;
};
constexpr Prototype prototypes[] = {
    {25.0f, 900.0f, 3.0f, 1.0f, 0, 0, 0}, {2.0f, 17.0f, 6.0f, 0.5f, 0, 0, 0},  {4.5f, 45.4f, 9.0f, 0.3f, 1, 0, 0},
    {0.2f, 20.0f, 10.0f, 0.2f, 0, 0, 0},  {0.1f, 25.0f, 10.0f, 0.2f, 0, 0, 0}, {0.09f, 23.0f, 6.0f, 0.2f, 0, 1, 3},
};

struct Preset {
  const char* id;
  const Prototype& prototype;
};
constexpr Preset builtin_presets[] = {
    {"fast", prototypes[4]}, {"slow", prototypes[0]}, {"medium", prototypes[2]}, {"demo", prototypes[5]}};
constexpr const Preset& default_preset = builtin_presets[0];

constexpr Trigger eager_triggers[] = {{0.09f, 2.0f}, {0.6f, 1.0f}, {1.7f, 1.0f}, {3.14f, 3.5f}};

// LFSR258
constexpr auto checksum_table = make_mix_table<std::uint64_t, 5>({{
    {0x3964d44b4de22dc3, 1, 53, 1, 10},
    {0xf509942dd52b6a13, 24, 50, 9, 5},
    {0x1e5499be8734977f, 3, 23, 12, 29},
    {0x759712f4eaa664ee, 5, 24, 17, 23},
    {0xca2e28643e732272, 3, 33, 23, 8},
}});

std::uint64_t settings_checksum(std::span<const std::byte> bytes) {
  return mix_hash<std::uint64_t>(checksum_table, bytes, 0);
}

}  // namespace

aad_settings aad_settings::defaults() {
  aad_settings settings{.threshold = default_preset.prototype.threshold};
  settings.apply_preset(default_preset.id);
  return settings;
}

void aad_settings::apply_preset(std::string_view id) {
  const Preset* named = std::ranges::find(builtin_presets, id, &Preset::id);
  const auto& [found_id, prototype] = named != std::end(builtin_presets) ? *named : default_preset;
  preset_id = found_id;
  short_term = prototype.short_term;
  long_term = prototype.long_term;
  report_interval = prototype.report_interval;
  weighting_index = prototype.weighting_index;
  trigger_index = prototype.trigger_index;
  hold_blocks = prototype.hold_blocks;
}

std::span<const Trigger> aad_settings::triggers() const {
  return trigger_index == 1 ? eager_triggers : std::span<const Trigger>();
}

std::uint64_t aad_settings::follower_fingerprint() const {
  const struct {
    std::uint16_t halves[4];
    std::int32_t weighting_index;
  } record{{half_precision(short_term), half_precision(long_term), half_precision(threshold), 0}, weighting_index};
  return settings_checksum(std::as_bytes(std::span(&record, 1)));
}

// Rounds to the nearest, ties to even. A mantissa that rounds up to 2048 carries into the exponent by itself.
std::uint16_t half_precision(float value) {
  const unsigned sign = std::signbit(value) ? 0x8000 : 0;
  const float magnitude = std::abs(value);
  if (!(magnitude < 65520)) return sign | (std::isnan(value) ? 0x7e00 : 0x7c00);
  const int exponent = std::ilogb(std::max(magnitude, 0x1p-14f));
  return sign | (((exponent + 14) << 10) + std::lrint(std::ldexp(magnitude, 10 - exponent)));
}

void PublishedSettings::publish(const aad_settings& settings) {
  Snapshot snapshot{.generation = settings_generation_ + 1};
  std::memcpy(snapshot.bytes.data(), &settings, sizeof settings);
  snapshot.checksum = settings_checksum(snapshot.bytes);
  {
    const std::lock_guard lock(settings_mutex_);
    published_ = snapshot;
  }
  settings_generation_ = snapshot.generation;
}

std::optional<aad_settings> PublishedSettings::pick_up(bool again) {
  if (!again && settings_generation_ == applied_generation_) return {};
  Snapshot snapshot;
  if (const std::unique_lock lock(settings_mutex_, std::try_to_lock); lock)
    snapshot = published_;
  else
    return {};
  if (!again && snapshot.generation == applied_generation_) return {};
  if (settings_checksum(snapshot.bytes) != snapshot.checksum) {
    log_failed("actual_checksum == found_chksm", "process");
    std::exit(2);
  }
  applied_generation_ = snapshot.generation;
  aad_settings settings;
  std::memcpy(&settings, snapshot.bytes.data(), sizeof settings);
  return settings;
}

}  // namespace analytics::spa::aad
