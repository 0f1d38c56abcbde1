#include "zoa-edge-replicate/server/http_server.h"

#include <algorithm>

#include "glib_support/log.h"
#include "zoa-edge-replicate/server/change_leader_routes.h"
#include "zoa-edge-replicate/server/request_stream.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;

namespace {

constexpr std::size_t largest_body = 64 << 10;  // of a request that is not an upload
constexpr std::size_t most_exchanges = 64;
constexpr std::string_view restore_upload = "/restore/start";
constexpr std::string_view import_upload = "/import/dezuConfiguration";
constexpr std::string_view export_prefix = "/export";

// Uploads are routed before their body, and so is whatever misses one narrowly.
bool is_routed_early(std::string_view path) {
  return std::ranges::any_of(std::array{restore_upload, import_upload}, [path](std::string_view upload) {
    return path.starts_with(upload) && (path.size() == upload.size() || path[upload.size()] == '/');
  });
}

}  // namespace

struct HttpServer::Route {
  std::string_view method;
  std::string_view path;
  void (*handle)(HttpServer& server, const SharedExchange& exchange);

  bool has_path(std::string_view other) const {
    return path == export_prefix ? other.starts_with(path) : other == path;
  }
};

// clang-format off
const HttpServer::Route HttpServer::routes[] = {
    {"GET",  "/status",                   [](auto& s, auto& e) { s.handle_status(*e); }},
    {"PUT",  "/status/acknowledgeResult", [](auto& s, auto& e) { s.handle_export_import_acknowledge_result(*e); }},
    {"POST", "/services/stop",            [](auto& s, auto& e) { s.services_.handle_services_stop(e); }},
    {"POST", "/services/start",           [](auto& s, auto& e) { s.services_.handle_services_start(e); }},
    {"POST", "/services/startfollower",   [](auto& s, auto& e) { s.services_.handle_services_start(e); }},
    {"GET",  "/backup/start",             [](auto& s, auto& e) { s.backup_restore_.handle_backup_start(e); }},
    {"PUT",  restore_upload,              [](auto& s, auto& e) { s.backup_restore_.handle_restore_start(e); }},
    {"POST", "/restore/upgrade",          [](auto& s, auto& e) { s.backup_restore_.handle_restore_upgrade(e); }},
    {"POST", "/restore/revert",           [](auto& s, auto& e) { s.backup_restore_.handle_restore_revert(e); }},
    {"POST", "/restore/commit",           [](auto& s, auto& e) { s.backup_restore_.handle_restore_commit(e); }},
    {"POST", "/changeLeader/start",       [](auto& s, auto& e) {
       handle_change_leader_start(*e, s.change_leader_, s.backup_restore_.state()); }},
    {"POST", "/changeLeader/commit",      [](auto& s, auto& e) { handle_change_leader_commit(*e, s.change_leader_); }},
    {"POST", "/changeLeader/revert",      [](auto& s, auto& e) { handle_change_leader_revert(*e, s.change_leader_); }},
    {"POST", export_prefix,               [](auto& s, auto& e) { s.export_.handle_export_configure(*e); }},
    {"GET",  export_prefix,               [](auto& s, auto& e) { s.export_.handle_export(e); }},
    {"POST", import_upload,               [](auto& s, auto& e) { s.import_.handle_import_dezu_config(e); }},
    {"POST", "/import/commit",            [](auto& s, auto& e) { s.import_.handle_import_commit(e); }},
    {"POST", "/import/revert",            [](auto& s, auto& e) { s.import_.handle_import_revert(*e); }},
};
// clang-format on

HttpServer::HttpServer(device::PlatformMqtt& center)
    : server_(soup_server_new("server-header", "zoa-edge-replicate", nullptr)), change_leader_(manager_, center) {
  const auto take = [](SoupServer*, SoupMessage*, const char*, GHashTable*, SoupClientContext*, void* self) noexcept {
    static_cast<HttpServer*>(self)->take_request();
  };
  soup_server_add_early_handler(server_.get(), "/", take, this, nullptr);
}

HttpServer::~HttpServer() {
  for (const SharedExchange& exchange : exchanges_) exchange->abandon();
  soup_server_disconnect(server_.get());
}

void HttpServer::listen(GSocket* door) {
  gate_.emplace(door, [this](Object<GSocket> socket, std::string request) {
    take_connection(std::move(socket), std::move(request));
  });
}

// One request for each connection: whatever else the client sends is nobody's. Within the last call the library begins
// a message, reads its head and has it routed.
void HttpServer::take_connection(Object<GSocket> socket, std::string request) {
  make_room();
  const auto stream = make_request_stream(socket.get(), std::move(request));
  const auto started = glib_support::connect<void(SoupServer*, SoupMessage*, SoupClientContext*)>(
      server_.get(), "request-started", [&](SoupServer*, SoupMessage* message, SoupClientContext*) {
        const auto place = exchanges_.emplace(exchanges_.end());
        const auto ended = [this, place] { exchanges_.erase(place); };
        *place = std::make_shared<Exchange>(message, server_.get(), std::move(socket), ended);
      });
  soup_server_accept_iostream(server_.get(), stream.get(), nullptr, nullptr, nullptr);
}

// An operation holds the exchange that it answers. Any other one waits for its client only.
void HttpServer::make_room() {
  if (exchanges_.size() < most_exchanges) return;
  const auto idle = std::ranges::find_if(exchanges_, [](const auto& exchange) { return exchange.use_count() == 1; });
  if (idle == exchanges_.end()) return;
  const SharedExchange oldest = std::move(*idle);
  exchanges_.erase(idle);
  oldest->close_connection();
}

void HttpServer::take_request() {
  const SharedExchange exchange = exchanges_.back();
  is_routed_early(exchange->path()) ? route_request(exchange) : collect_body_and_route(*exchange);
}

void HttpServer::collect_body_and_route(Exchange& exchange) {
  const auto got_chunk = [&exchange](std::string_view chunk) {
    if (exchange.body.size() + chunk.size() > largest_body)
      return exchange.answer(SOUP_STATUS_REQUEST_ENTITY_TOO_LARGE);
    exchange.body.append(chunk);
  };
  exchange.listen(
      {.got_chunk = got_chunk, .got_body = [this, &exchange] { route_request(exchange.shared_from_this()); }});
}

void HttpServer::route_request(const SharedExchange& exchange) {
  if (const char* const conflict = conflict_for(*exchange)) {
    return exchange->refuse(SOUP_STATUS_CONFLICT, model::ErrorReason::InvalidStateTransaction, conflict);
  }
  move_watch_.notice(*exchange);
  bool is_known_path = false;
  for (const Route& route : routes) {
    if (!route.has_path(exchange->path())) continue;
    if (route.method == exchange->method()) return route.handle(*this, exchange);
    is_known_path = true;
  }
  log_warning("Received unsupported request: {} to {}.", exchange->method(), exchange->path());
  exchange->answer(is_known_path ? SOUP_STATUS_METHOD_NOT_ALLOWED : SOUP_STATUS_NOT_FOUND);
}

const char* HttpServer::conflict_for(const Exchange& exchange) const {
  const std::string_view path = exchange.path();
  if (path == "/status" || path == "/status/acknowledgeResult") return nullptr;
  const bool is_export = path.starts_with(export_prefix);
  if (!is_export && !path.starts_with("/import") && export_import_.state != model::ExportImportState::Idle) {
    return "Conflict, the export/import system is not in the correct state.";
  }
  const bool changes_leader = path.starts_with("/changeLeader/");
  if (!changes_leader && change_leader_.state() != model::ChangeLeaderState::Idle) {
    return "Conflict, the change leader system is not in the correct change leader state.";
  }
  // A download's id may follow any character, not only a "/".
  const bool downloads = is_export && path != export_prefix && exchange.method() == "GET";
  const bool needs_the_files =
      changes_leader || downloads || path.starts_with("/export/") || path.starts_with("/import/");
  if (needs_the_files && backup_restore_.state() != model::BackupRestoreState::Idle) {
    return "Conflict, the change leader system is not in the correct backup/restore state.";
  }
  return nullptr;
}

void HttpServer::handle_status(Exchange& exchange) const {
  const std::string text = status_as_json(export_import_, change_leader_.status(), backup_restore_.old_leader_address(),
                                          exchange.is_from_old_leader() && move_watch_.goes_back_alone());
  if (!text.empty()) return exchange.answer(SOUP_STATUS_OK, "application/json", text);
  log_error("Failed to construct status response.");
  exchange.answer(SOUP_STATUS_INTERNAL_SERVER_ERROR);
}

void HttpServer::handle_export_import_acknowledge_result(Exchange& exchange) {
  export_import_.record(model::AcknowledgeableResult::NoResult);
  exchange.answer(SOUP_STATUS_NO_CONTENT);
}

}  // namespace zoa_edge_replicate::server
