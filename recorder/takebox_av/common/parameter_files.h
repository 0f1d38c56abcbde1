// The device's configuration files, and what they say about recording its audio. Blocking; any thread may call.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace recorder {

// Of the first entry with that group and name.
std::optional<std::string> parhand_load_file(const std::string& path, std::string_view group, std::string_view name);
std::optional<bool> parhand_get_boolean_param(const std::string& path, std::string_view group, std::string_view name);
std::optional<std::int32_t> parhand_get_integer_param(const std::string& path, std::string_view group,
                                                      std::string_view name);

struct AudioFiles {
  std::string defaults = "/usr/share/soundhost/soundhost.conf";
  std::string configurations = "/etc/soundhost/soundhost.conf";
  std::string sources = "/etc/levelhub/audio_support.conf";
};

// An "audio=" among the options decides, if the device has a source with audio at all.
bool is_audio_used(std::string_view stream_options, const AudioFiles& files = {});

}  // namespace recorder
