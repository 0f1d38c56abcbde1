// The store on the site's external broker: what it offers to the scheduler stands there for the center, and the
// center's replies come back on the topic of the external API.
//
// Owned by the store object; the loop's thread.
#pragma once

#include <optional>
#include <string>

#include "audio_common/clock.h"
#include "center_rpc/center_rpc_client.h"
#include "postwire/postwire_client.h"
#include "trackvault/tk_shared/capabilities.h"

namespace trackvault::content_store {

class ExternalMqttLink {
 public:
  // Without a client it does nothing.
  ExternalMqttLink(std::optional<postwire::PostWireClient> client, audio_common::Clock& clock)
      : client_(std::move(client)), clock_(clock) {}

  // All topics are made from it; until then there are none.
  void set_site_id(std::string site_id);
  void publish_schedulable(tk_shared::Capabilities capabilities);
  void subscribe();
  void unsubscribe();

  // Null until the site is known.
  center_rpc::CenterRpcClient* center_rpc_client() { return center_rpc_client_ ? &*center_rpc_client_ : nullptr; }

 private:
  std::optional<postwire::PostWireClient> client_;
  audio_common::Clock& clock_;
  std::string site_id_;
  std::optional<center_rpc::CenterRpcClient> center_rpc_client_;
};

}  // namespace trackvault::content_store
