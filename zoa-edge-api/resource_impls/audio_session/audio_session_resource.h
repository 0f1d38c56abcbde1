// "audioSessions": the paging sources seen as sessions of audio, each with its carrier and where it goes. Read only.
#pragma once

#include "zoa-edge-api/core/api_router/api_resource.h"

namespace zoa_edge_api::audio_session {

class AudioSessionResource final : public ApiResource {
 public:
  AudioSessionResource() : ApiResource({.name = "audioSessions", .operational_errors = true}) {}

  Task<Reply> get_instance(RequestContext& context, Uuid id) override;
  Task<Reply> get_collection(RequestContext& context) override;
};

}  // namespace zoa_edge_api::audio_session
