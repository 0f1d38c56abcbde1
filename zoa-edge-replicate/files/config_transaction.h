// Saves the site before it is replaced, and either drops what was saved or puts it back. A transaction is open as long
// as its archive exists, also across a power cut, after which the boot reverts it.
// Blocking; the callers see to it that one sequence runs at a time, and that the files' owners are stopped.
#pragma once

#include "zoa-edge-replicate/model/error_reason.h"

namespace zoa_edge_replicate::files {

enum class Sequence {
  Begin,   // fails and touches nothing while a transaction is open
  Commit,  // after a failure the transaction is still open
  Revert,  // likewise; succeeds when none is open
};

bool config_transaction_perform_sequence(Sequence sequence);

bool config_transaction_file_exists();
bool config_transaction_partial_file_exists();

// Of an open transaction: the saved site has audio on a card, and the card isn't to be seen. A revert would bring that
// site back without it.
bool config_transaction_misses_card();

// While none is open: what a power cut has left of the last one on the flash.
bool config_transaction_remove_leftovers();

model::Outcome purge_leader_conf_files_blocking();

}  // namespace zoa_edge_replicate::files
