#include "wirenames.h"

#include <cstring>

#include "castwarden/wirenames/tables.h"

using namespace castwarden::wirenames;

namespace {

const char* text_in(const auto& table, unsigned value) { return value < table.size() ? table[value] : "INVALID"; }

}  // namespace

const char* aj_audio_type_to_str(unsigned type) { return text_in(audio_types, type); }
const char* aj_stream_activeness_to_str(unsigned activeness) { return text_in(stream_activenesses, activeness); }
const char* aj_stream_state_to_str(unsigned state) { return text_in(stream_states, state); }

int aj_audio_type_from_str(const char* text) {
  for (unsigned type = 0; text && type < audio_types.size(); ++type)
    if (std::strncmp(text, audio_types[type], std::strlen(audio_types[type])) == 0) return type;
  return -1;
}
