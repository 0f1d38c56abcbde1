// HTTPS from the old leader to the new one's replication service, which must show a certificate of the site's CA. Each
// request says by its query who asks. Blocking; for one thread at a time.
#pragma once

#include <libsoup/soup.h>
#include <string>

#include "glib_support/handles.h"
#include "glib_support/signal_connection.h"
#include "zoa-edge-replicate/model/error_reason.h"

namespace zoa_edge_replicate::device {

struct Member {
  std::string address;  // as the user gave it
  std::string user;
  std::string password;
};

// What the new leader says of the move.
struct NewLeaderStatus {
  bool is_on_trial;
  bool goes_back_alone;  // when the old leader is silent; with earlier software it doesn't
};

class MemberClient {
 public:
  explicit MemberClient(Member member);
  MemberClient(const MemberClient&) = delete;

  // Paths are the service's own, such as "/services/stop".
  model::Outcome post(const std::string& path);
  std::expected<NewLeaderStatus, model::ErrorReason> get_status();

  // For a request whose body is streamed: it answers the last challenge beforehand, since a web server that refuses a
  // request with an announced body takes the repetition for that body. Null for an address that is none.
  glib_support::Object<SoupMessage> prepare_put(const std::string& path);
  model::Outcome send(SoupMessage* request, std::string* reply = nullptr);
  void cancel(SoupMessage* request);  // from one of its signals

 private:
  glib_support::Object<SoupMessage> make_request(const char* method, const std::string& path) const;
  void authenticate(SoupAuth* challenge, bool is_retry);

  const Member member_;
  const glib_support::Object<SoupSession> session_;
  glib_support::Object<SoupAuth> answered_challenge_;
  glib_support::SignalConnection challenged_;
};

}  // namespace zoa_edge_replicate::device
