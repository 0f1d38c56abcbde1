#include "trackvault/tk_shared/track.h"

namespace trackvault::tk_shared {

void split_artist_from_title(Metadata& metadata) {
  constexpr std::string_view separator = " - ";
  if (!metadata.title || metadata.artist) return;
  const std::size_t at = metadata.title->find(separator);
  if (at == std::string::npos) return;
  metadata.artist = metadata.title->substr(0, at);
  metadata.title->erase(0, at + separator.size());
}

}  // namespace trackvault::tk_shared
