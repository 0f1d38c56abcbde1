// FFmpeg is loaded when it is first needed, not with the program. With all that it links it is more than a hundred
// libraries, which take longer to load than the store's whole database; the store needs them only for a new file.
#pragma once

#include <expected>
#include <string>

namespace trackvault::player::audio_source_decoder {

// Blocks the first time; any thread may call it. What failed is tried again by the next call. Opening a source does
// this by itself: it is for those who want to know early.
std::expected<void, std::string> load_decoding_library();

}  // namespace trackvault::player::audio_source_decoder
