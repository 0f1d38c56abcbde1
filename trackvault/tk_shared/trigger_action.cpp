#include "trackvault/tk_shared/trigger_action.h"

#include <algorithm>

namespace trackvault::tk_shared {

std::string random_trigger_action_id() {
  std::string id = text(audio_common::random_uuid());
  std::erase(id, '-');
  return id;
}

}  // namespace trackvault::tk_shared
