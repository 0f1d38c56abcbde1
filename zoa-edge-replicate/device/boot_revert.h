// "--revert": takes back a transaction that a power cut or a crash left open, before the site's services start.
#pragma once

namespace zoa_edge_replicate::device {

// Blocks, for up to a minute more where the old audio is on a card that isn't mounted yet.
// Failures are logged; the transaction then stays open for the next boot.
void revert_at_boot();

}  // namespace zoa_edge_replicate::device
