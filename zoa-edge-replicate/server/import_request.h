// One upload of an import: stops the services, opens a transaction, restores the archive while it arrives, upgrades the
// files and starts a leader's services; after any error it brings the old site back. Each step ends before the next or
// the revert begins. The client hears of the first error, when both its body and the work are at their end.
// Belongs to the main loop.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "zoa-edge-replicate/device/steps.h"
#include "zoa-edge-replicate/files/restore.h"
#include "zoa-edge-replicate/model/multipart_parser.h"
#include "zoa-edge-replicate/server/exchange.h"
#include "zoa-edge-replicate/server/status.h"

namespace zoa_edge_replicate::server {

class ImportRequest {
 public:
  // Before the body, with `status` idle. `finished` may destroy the request.
  ImportRequest(SharedExchange exchange, ExportImportStatus& status, device::ServiceManager& manager,
                std::function<void()> finished);

 private:
  struct Failure {
    unsigned http_status;
    model::ErrorReason kind;
    std::string text;
    model::ResultError error;
  };

  // The way forward, in order.
  void admit(const std::expected<std::string, std::string>& mix_desk_owner);
  bool make_parser();
  void begin_transaction(bool are_services_stopped);
  void receive_archive(bool has_transaction_begun);
  void take_chunk(std::string_view chunk);
  void take_end_of_body();
  void restore_ended();
  void upgrade();
  void take_leader_role();

  // The way back.
  void lose_client();
  void fail(Failure failure);
  void fail_internally(const std::string& text);
  void fail_upload(const std::string& text, model::ResultError error);
  void end_restore_and_revert();
  void revert_on_error();
  void restart_services();
  void give_up(std::string_view reason);

  void end_work();
  void finish_if_due();

  const SharedExchange exchange_;
  ExportImportStatus& status_;
  const std::function<void()> finished_;
  std::optional<model::MultipartParser> parser_;
  std::optional<files::Restore> restore_;
  std::optional<Failure> failure_;
  bool is_fatal_ = false;  // the old site could not be brought back
  bool is_work_done_ = false;
  device::Steps steps_;
};

}  // namespace zoa_edge_replicate::server
