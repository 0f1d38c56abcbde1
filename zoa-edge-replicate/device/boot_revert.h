// "--revert": takes back a transaction that a power cut or a crash left open, before the site's services start.
#pragma once

namespace zoa_edge_replicate::device {

// Blocks. Failures are logged; the transaction then stays open for the next boot.
void revert_at_boot();

}  // namespace zoa_edge_replicate::device
