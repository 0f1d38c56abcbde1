// The service's HTTP API: it owns all operations, routes the requests to them, and keeps export and import, backup and
// restore, and the change of leader from overlapping. Belongs to the main loop.
#pragma once

#include <list>
#include <optional>

#include "zoa-edge-replicate/server/export.h"
#include "zoa-edge-replicate/server/gate.h"
#include "zoa-edge-replicate/server/import.h"
#include "zoa-edge-replicate/server/move_watch.h"
#include "zoa-edge-replicate/server/service_routes.h"

namespace zoa_edge_replicate::server {

class HttpServer {
 public:
  explicit HttpServer(device::PlatformMqtt& center);
  ~HttpServer();  // waits for the steps that run

  void listen(GSocket* door);

 private:
  struct Route;
  static const Route routes[];

  void take_connection(glib_support::Object<GSocket> socket, std::string request);
  void make_room();
  void take_request();
  void collect_body_and_route(Exchange& exchange);
  void route_request(const SharedExchange& exchange);
  const char* conflict_for(const Exchange& exchange) const;
  void handle_status(Exchange& exchange) const;
  void handle_export_import_acknowledge_result(Exchange& exchange);

  const glib_support::Object<SoupServer> server_;
  std::list<SharedExchange> exchanges_;  // the oldest first
  device::ServiceManager manager_;
  ExportImportStatus export_import_;
  change_leader::ChangeLeader change_leader_;
  BackupRestore backup_restore_{manager_};
  ServiceRoutes services_{manager_, backup_restore_};
  Export export_{export_import_, manager_, backup_restore_};
  Import import_{export_import_, manager_};
  MoveWatch move_watch_{export_import_, manager_, change_leader_, backup_restore_};
  std::optional<Gate> gate_;
};

}  // namespace zoa_edge_replicate::server
