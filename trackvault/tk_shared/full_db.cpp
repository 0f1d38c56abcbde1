#include "trackvault/tk_shared/full_db.h"

namespace trackvault::tk_shared {

FullDB FullDB::fresh() {
  FullDB db;
  for (const TracklistId& id :
       {audio_common::music_tracklist, audio_common::announcements_tracklist, audio_common::advertisements_tracklist}) {
    db.tracklists.emplace(id, share(Tracklist{.tags = {text(id)}, .library = true}));
  }
  return db;
}

}  // namespace trackvault::tk_shared
