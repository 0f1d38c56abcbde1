#include "zoa-edge-api/core/api_router/request_context.h"

#include "audio_common/logging.h"

namespace zoa_edge_api {

Task<> RequestContext::save_checkpoint(std::string step) {
  TransactionRow row{0, std::string(resource_name_), std::move(step)};
  const auto id = co_await checkpoints_.save(row.resource_name, row.blob);
  if (!id)
    audio_common::log::warn("zoa_dezu_api::api_router::resources_common::transactions",
                            "Checkpoint could not be saved. Rollback will not be possible. {}", id.error().text());
  row.id = id.value_or(0);
  saved_.push_back(std::move(row));
}

}  // namespace zoa_edge_api
