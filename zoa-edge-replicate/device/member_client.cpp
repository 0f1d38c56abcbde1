#include "zoa-edge-replicate/device/member_client.h"

#include <filesystem>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <optional>
#include <pemkit.h>
#include <pemstore.h>

#include "base/at_end.h"
#include "glib_support/error.h"
#include "glib_support/log.h"
#include "jansson_support/jansson_support.h"
#include "zoa-edge-replicate/device/sound_digest.h"
#include "zoa-edge-replicate/model/member_address.h"
#include "zoa-edge-replicate/model/states.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;
using model::ErrorReason;

namespace {

constexpr const char* service_prefix = "/quirn/zoa-edge-replicate";
constexpr unsigned timeout_seconds = 60;
constexpr std::size_t largest_reply = 1 << 20;
constexpr int most_interim_replies = 8;

// The set holds this device's own certificate and the CA's.
std::optional<std::string> find_ca_file_in(const std::string& folder) {
  ErrorOut error;
  const base::Owned<GDir, g_dir_close> listing(g_dir_open(folder.c_str(), 0, error));
  if (!listing) {
    log_warning("{}", error.message());
    return std::nullopt;
  }
  while (const char* const name = g_dir_read_name(listing.get())) {
    if (std::string_view(name) != "client.pem") return folder + name;
  }
  log_warning("Failed to find the file name of the operating CA certificate.");
  return std::nullopt;
}

std::optional<std::string> find_ca_file() {
  if (!pemstore_init()) {
    log_warning("Could not initilize the pemstore.");
    return std::nullopt;
  }
  const base::AtEnd release(pemstore_release);
  const PemstoreSet* const set = pemstore_lookup("AUDIOSITE");
  if (!set) {
    log_warning("Could not find the requested certificate set.");
    return std::nullopt;
  }
  const auto file = find_ca_file_in(std::string(pemkit_get_cert_root_path()) + pemstore_get_path(set) + '/');
  if (!file) log_warning("No trusted CA certificate have been configured for audio site.");
  return file;
}

Object<GTlsDatabase> load_site_ca() {
  const auto file = find_ca_file();
  if (!file) return nullptr;
  ErrorOut error;
  Object<GTlsDatabase> database(
      g_tls_file_database_new(Text(g_canonicalize_filename(file->c_str(), nullptr)).get(), error));
  if (!database) log_warning("Error loading SSL database {}: {}", *file, error.message());
  return database;
}

// Both are set even when null: else the session trusts the system's CAs and looks for a desktop's proxy settings.
SoupSession* make_session() {
  SoupSession* const session =
      soup_session_new_with_options("ssl-strict", TRUE, "tls-database", load_site_ca().get(), "proxy-resolver", nullptr,
                                    "timeout", timeout_seconds, nullptr);
  soup_session_remove_feature_by_type(session, SOUP_TYPE_CONTENT_DECODER);  // a packed reply has no bounds
  soup_session_remove_feature_by_type(session, SOUP_TYPE_AUTH_DIGEST);
  soup_session_add_feature_by_type(session, sound_digest_type());
  return session;
}

// The session's limit doesn't end a write that the other device never takes.
void limit_writes(SoupMessage*, GSocketClientEvent event, GIOStream* connection) {
  if (event != G_SOCKET_CLIENT_CONNECTED) return;
  GSocket* const socket = g_socket_connection_get_socket(G_SOCKET_CONNECTION(connection));
  ErrorOut error;
  if (g_socket_set_option(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, timeout_seconds * 1000, error)) return;
  log_warning("Could not limit the time of a write: {}", error.message());
}

ErrorReason reason_for(unsigned status) {
  switch (status) {
    case SOUP_STATUS_SSL_FAILED:
    case SOUP_STATUS_TLS_FAILED:
      return ErrorReason::TLSFailure;
    case SOUP_STATUS_UNAUTHORIZED:
      return ErrorReason::Unauthorized;
    case SOUP_STATUS_NOT_FOUND:
      return ErrorReason::NotFound;
    case SOUP_STATUS_CONFLICT:
      return ErrorReason::InvalidStateTransaction;
    default:
      return ErrorReason::UnknownError;
  }
}

}  // namespace

MemberClient::MemberClient(Member member) : member_(std::move(member)), session_(make_session()) {
  challenged_ = glib_support::connect<void(SoupSession*, SoupMessage*, SoupAuth*, gboolean)>(
      session_.get(), "authenticate", [this](SoupSession*, SoupMessage*, SoupAuth* challenge, gboolean is_retry) {
        authenticate(challenge, is_retry);
      });
}

model::Outcome MemberClient::post(const std::string& path) {
  const auto request = make_request(SOUP_METHOD_POST, path);
  return request ? send(request.get()) : std::unexpected(ErrorReason::InvalidHost);
}

std::expected<NewLeaderStatus, ErrorReason> MemberClient::get_status() {
  const auto request = make_request(SOUP_METHOD_GET, "/status");
  if (!request) return std::unexpected(ErrorReason::InvalidHost);
  std::string reply;
  if (const auto sent = send(request.get(), &reply); !sent) return std::unexpected(sent.error());
  const auto status = jansson_support::parse(reply);
  if (!status) return std::unexpected(ErrorReason::UnknownError);
  const json_t* const change = json_object_get(status->get(), "changeLeader");
  const auto type = jansson_support::member<std::string>(change, "type");
  return NewLeaderStatus{type == to_string(model::ChangeLeaderState::BlockedTemporaryLeaderTesting),
                         jansson_support::member<bool>(change, "goesBackAlone").value_or(false)};
}

Object<SoupMessage> MemberClient::prepare_put(const std::string& path) {
  auto request = make_request(SOUP_METHOD_PUT, path);
  if (request && answered_challenge_) {
    auto* const manager = SOUP_AUTH_MANAGER(soup_session_get_feature(session_.get(), SOUP_TYPE_AUTH_MANAGER));
    soup_auth_manager_use_auth(manager, soup_message_get_uri(request.get()), answered_challenge_.get());
  }
  return request;
}

model::Outcome MemberClient::send(SoupMessage* request, std::string* reply) {
  soup_message_body_set_accumulate(request->response_body, false);
  int interim_replies = 0;
  const auto count = [&](SoupMessage*) {
    if (++interim_replies > most_interim_replies) cancel(request);
  };
  std::size_t received = 0;
  const auto take = [&](SoupMessage*, SoupBuffer* chunk) {
    received += chunk->length;
    if (received > largest_reply) return cancel(request);
    // Not that of a challenge, which comes first.
    if (reply && SOUP_STATUS_IS_SUCCESSFUL(request->status_code)) reply->append(chunk->data, chunk->length);
  };
  const SignalConnection connections[] = {
      glib_support::connect<void(SoupMessage*)>(request, "got-informational", count),
      glib_support::connect<void(SoupMessage*, SoupBuffer*)>(request, "got-chunk", take),
      glib_support::connect<void(SoupMessage*, GSocketClientEvent, GIOStream*)>(request, "network-event", limit_writes),
  };
  const unsigned status = soup_session_send_message(session_.get(), request);
  if (SOUP_STATUS_IS_SUCCESSFUL(status)) return {};
  log_warning("{} {} ended with status {}.", request->method, soup_message_get_uri(request)->path, status);
  return std::unexpected(reason_for(status));
}

void MemberClient::cancel(SoupMessage* request) {
  soup_session_cancel_message(session_.get(), request, SOUP_STATUS_INTERNAL_SERVER_ERROR);
}

Object<SoupMessage> MemberClient::make_request(const char* method, const std::string& path) const {
  const auto authority = model::url_authority(member_.address);
  if (!authority) return nullptr;
  const std::string url = "https://" + *authority + service_prefix + path;
  const char separator = path.contains('?') ? '&' : '?';
  Object<SoupMessage> request(soup_message_new(method, (url + separator + "fromOldLeader=true").c_str()));
  // A redirected POST would go on as a GET, whose success says nothing.
  if (request) soup_message_set_flags(request.get(), SOUP_MESSAGE_NO_REDIRECT);
  return request;
}

void MemberClient::authenticate(SoupAuth* challenge, bool is_retry) {
  if (is_retry) return log_warning("Authentication failed");
  soup_auth_authenticate(challenge, member_.user.c_str(), member_.password.c_str());
  answered_challenge_ = share(challenge);
}

}  // namespace zoa_edge_replicate::device
