#include "recorder/takebox_av/common/parameter_files.h"

#include <algorithm>
#include <cerrno>
#include <confscan.h>
#include <vector>

#include "base/owned.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"

namespace recorder {

std::optional<std::string> parhand_load_file(const std::string& path, std::string_view group, std::string_view name) {
  const base::Owned<confscan, confscan_free> parser(confscan_new());
  if (!confscan_load_cfg(parser.get(), path.c_str())) {
    log_warning("Could not load {}, error {}", path, confscan_parse_err_str(parser.get()));
    return std::nullopt;
  }
  while (const confscan_entry* entry = confscan_get_next_cfg(parser.get())) {
    if (entry->group == group && entry->name == name) return entry->value;
  }
  return std::nullopt;
}

std::optional<bool> parhand_get_boolean_param(const std::string& path, std::string_view group, std::string_view name) {
  const auto value = parhand_load_file(path, group, name);
  if (!value) return std::nullopt;
  return value == "yes" || value == "true";
}

std::optional<std::int32_t> parhand_get_integer_param(const std::string& path, std::string_view group,
                                                      std::string_view name) {
  const auto value = parhand_load_file(path, group, name);
  if (!value) return std::nullopt;
  char* end = nullptr;
  errno = 0;
  const long number = std::strtol(value->c_str(), &end, 10);
  if (errno || *end) return std::nullopt;
  return static_cast<std::int32_t>(number);
}

bool is_audio_used(std::string_view stream_options, const AudioFiles& files) {
  const auto exists = [](const std::string& path) { return g_file_test(path.c_str(), G_FILE_TEST_EXISTS); };
  if (!exists(files.defaults) || !exists(files.configurations)) return false;

  const int count = parhand_get_integer_param(files.defaults, "Audio", "NbrOfConfigs").value_or(0);
  if (count > 1000) {
    log_warning("Invalid number of audio configs {}", count);
    return false;
  }
  std::vector<bool> has_audio;  // by source
  for (int source = 0; source < count; ++source) {
    const auto support =
        parhand_get_boolean_param(files.sources, fmt::format("AudioSource.A{}", source), "AudioSupport");
    if (!support) break;
    has_audio.push_back(*support);
  }
  if (std::ranges::count(has_audio, true) == 0) return false;
  if (has_option(stream_options, "audio=")) return has_option(stream_options, "audio=1");

  for (int configuration = 0; configuration < count; ++configuration) {
    const std::string group = fmt::format("Audio.A{}", configuration);
    if (!parhand_get_boolean_param(files.configurations, group, "Enabled").value_or(false)) continue;
    const int source = parhand_get_integer_param(files.configurations, group, "Source").value_or(0);
    if (source >= 0 && source < std::ssize(has_audio) && has_audio[source]) return true;
  }
  return false;
}

}  // namespace recorder
