// Which of the loudspeaker's channels the echo canceller takes as its reference.
#include <algorithm>

#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"

using namespace tonecore;
using namespace jansson_support;

da_error speaker_ref_save(const da_api_data* data, json_t** value) {
  Json names = array();
  for (int channel = 0; channel < DA_CHANNEL_COUNT; ++channel) {
    if (data->speaker_ref[channel]) append(names, da_strchannel(channel));
  }
  return hand_out(object("channels", std::move(names)), value);
}

da_error speaker_ref_load(json_t* value, da_api_data* data) {
  if (!data) return DA_ERROR_INVALID_ARGUMENT;
  std::ranges::fill(data->speaker_ref, false);
  json_t* names = json_object_get(value, "channels");
  if (!names) return fail(DA_ERROR_NOT_FOUND, "Failed to unpack '%s'.", "SpeakerReference");
  bool selected[DA_CHANNEL_COUNT]{};
  for (std::size_t index = 0; json_t* element = json_array_get(names, index); ++index) {
    const char* name = json_string_value(element);
    if (!name) {
      return fail(DA_ERROR_INVALID_ARGUMENT,
                  "Unrecognized type in the configuration: \"%s\" \n please fix or remove it.",
                  dump(element, JSON_ENCODE_ANY).c_str());
    }
    int channel = 0;
    if (da_string_to_channel(name, &channel)) {
      return fail(DA_ERROR_INVALID_ARGUMENT, "Failed to translate entry (%s) to a valid channel.", name);
    }
    if (std::exchange(selected[channel], true)) {
      return fail(DA_ERROR_INVALID_ARGUMENT, "Duplicate channel detected (%s). Please remove it.", name);
    }
  }
  std::ranges::copy(selected, data->speaker_ref);
  return DA_OK;
}

da_error da_set_speaker_ref_1(const da_port* port, const bool* channels, size_t count) {
  if (!port) return DA_ERROR_NO_PORT_SPECIFIED;
  if (!channels) return DA_ERROR_INVALID_ARGUMENT;
  const auto table = table_for(port, DA_API_SPEAKER_REFERENCE);
  if (!table) return table.error();
  if (count > DA_CHANNEL_COUNT) {
    return fail(DA_ERROR_NOT_SUPPORTED,
                "The number of channels entered (%zu) for speaker reference exceedes the total number possible (%u).",
                count, DA_CHANNEL_COUNT);
  }
  if (const std::size_t most = (*table)->speaker_ref_channels; count > most) {
    syslog(LOG_INFO,
           "The number of channels entered (%zu) for speaker reference exceedes the total number for the platform "
           "(%zu). Ignoring the exceeding channels.",
           count, most);
    count = most;
  }
  if (const da_error error = (*table)->set_speaker_ref(port, channels, count)) return error;
  report(port, "Setting speaker reference channels, using %zu channels",
         static_cast<std::size_t>(std::count(channels, channels + count, true)));
  da_api_data used{.api = DA_API_SPEAKER_REFERENCE, .speaker_ref{}};
  std::copy_n(channels, count, used.speaker_ref);
  store(port, used);
  return DA_OK;
}
