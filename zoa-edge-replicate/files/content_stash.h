// The store's audio, on the flash and on the card, is too large for the transaction's archive: it is moved aside and
// back. Every step can be repeated after a power cut. Blocking; for the thread of the one transaction that runs.
#pragma once

namespace zoa_edge_replicate::files {

// Afterwards the stashes exist and the live directories don't. After a failure some may have been moved.
bool content_stash_blocking();

// The two halves of putting it back: the live directories that have a stash go, then the stashes take their places.
bool content_make_room_for_stash_blocking();
bool content_replace_from_stash_blocking();

void content_remove_stash_blocking();

bool card_stash_exists();

// For stashes outside any transaction. The one on the flash was left by a commit. One on the card may be the only copy
// of its audio, since the card can have been out during a revert: it gets another name.
bool remove_stray_flash_stash();
bool set_stray_card_stash_aside();

}  // namespace zoa_edge_replicate::files
