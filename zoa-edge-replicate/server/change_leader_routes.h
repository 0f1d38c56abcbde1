// The routes under /changeLeader/. They answer at once; GET /status tells what came of it. On the main loop.
#pragma once

#include "zoa-edge-replicate/change_leader/change_leader.h"
#include "zoa-edge-replicate/server/exchange.h"

namespace zoa_edge_replicate::server {

void handle_change_leader_start(Exchange& exchange, change_leader::ChangeLeader& change,
                                model::BackupRestoreState backup_restore);
void handle_change_leader_commit(Exchange& exchange, change_leader::ChangeLeader& change);
void handle_change_leader_revert(Exchange& exchange, change_leader::ChangeLeader& change);

}  // namespace zoa_edge_replicate::server
