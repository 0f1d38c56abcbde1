#include "zoa-edge-replicate/server/move_watch.h"

#include "glib_support/log.h"
#include "zoa-edge-replicate/device/member_client.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;
using State = model::ChangeLeaderState;

namespace {

constexpr std::chrono::seconds time_between_looks{30};
// 3 and 4 minutes. The new leader gives up first, so that it has gone back when the old one leads again.
constexpr int most_looks_without_old_leader = 7;  // the first may come right after its last request
constexpr int most_looks_without_new_leader = 8;

}  // namespace

MoveWatch::MoveWatch(const ExportImportStatus& export_import, device::ServiceManager& manager,
                     change_leader::ChangeLeader& change, BackupRestore& backup_restore)
    : export_import_(export_import), manager_(manager), change_(change), backup_restore_(backup_restore) {
  if (!has_move_crashed()) return;
  log_warning("The service ended in the middle of a move of the leader.");
  manager_.announce(device::ServiceAction::Stop);  // nobody knows what runs
  begin();
  take_back();
}

void MoveWatch::notice(const Exchange& request) {
  const std::string_view path = request.path();
  if (path == "/status") {
    if (request.is_from_old_leader()) silent_looks_ = 0;
    return;
  }
  if (looks_ && is_over()) end();
  // An installer's tool, and an old leader with earlier software, may pause for as long as they like: what they have
  // stopped isn't watched, also when another device asks for it meanwhile.
  const bool is_from_old_leader = request.is_from_old_leader() && (looks_ || is_over());
  if (is_from_old_leader || path.starts_with("/changeLeader/")) begin();
}

void MoveWatch::begin() {
  silent_looks_ = 0;
  keep_crash_note_of_move();
  if (!looks_) looks_ = every(time_between_looks, [this] { look(); });
}

bool MoveWatch::is_over() const {
  if (change_.state() != State::Idle || backup_restore_.is_busy()) return false;
  return (manager_.has_started() && backup_restore_.state() == BackupRestore::State::Idle) ||
         export_import_.state != model::ExportImportState::Idle;
}

void MoveWatch::end() {
  looks_ = {};
  backup_restore_.forget();  // an upgrade that was refused has left the old leader's address
  keep_crash_note(export_import_.state, export_import_.import_application);
}

void MoveWatch::look() {
  if (const auto* const new_leader = change_.new_leader_on_trial()) return ask(*new_leader);
  if (is_over()) return end();
  if (change_.state() != State::Idle || backup_restore_.is_busy()) return;
  if (++silent_looks_ >= most_looks_without_old_leader) take_back();
}

void MoveWatch::ask(const device::Member& new_leader) {
  if (++silent_looks_ >= most_looks_without_new_leader && change_.goes_new_leader_back_alone()) return take_back();
  if (question_.busy()) return;
  question_.start(
      "move_watch", [new_leader] { return device::MemberClient(new_leader).get_status(); },
      [this](auto status) {
        if (!status || !change_.new_leader_on_trial()) return;  // or the user has decided meanwhile
        if (!status->is_on_trial) return take_back();
        silent_looks_ = 0;
      });
}

void MoveWatch::take_back() {
  if (change_.may_have_committed()) return;  // both would lead: the user decides
  // Without the card that has its audio the old site would be silent for good.
  if (files::config_transaction_misses_card()) return;
  log_warning("Nobody drives the move of the leader any more. It is taken back.");
  silent_looks_ = 0;
  backup_restore_.forget();
  change_.revert();
}

}  // namespace zoa_edge_replicate::server
