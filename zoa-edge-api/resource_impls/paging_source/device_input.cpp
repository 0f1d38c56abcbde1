#include "zoa-edge-api/resource_impls/paging_source/device_input.h"

#include "zoa-edge-api/api_clients/rpc/param_cgi/param_cgi.h"
#include "zoa-edge-api/records/paging_kinds.h"

namespace zoa_edge_api::paging_source {

namespace {

Task<Result<>> remember_audio_support(RequestContext& context, Uuid device) {
  const auto support = co_await param_cgi::get_audio_support(context.leader, device);
  if (!support) co_return passed_on(support);
  const undo::RestoreLineIn checkpoint{device, *support};
  co_await save_checkpoint(context, checkpoint);
  co_return Result<>();
}

// Its undoing switches audio support off too: remember that first.
Task<Result<>> enable_echo_cancelling(RequestContext& context, Uuid device) {
  const undo::DisableEchoCancelling checkpoint{device};
  co_await save_checkpoint(context, checkpoint);
  co_return co_await param_cgi::enable_echo_cancelling(context.leader, device);
}

}  // namespace

Task<Result<>> set_up_input(RequestContext& context, Uuid device, PagingSourceType type) {
  const auto remembered = co_await remember_audio_support(context, device);
  if (!remembered || !kind_of(type).is.input) co_return remembered;
  if (!kind_of(type).is.talkback)
    co_return co_await param_cgi::enable_audio_support_full_duplex(context.leader, device);

  const auto cancels = co_await param_cgi::get_echo_cancelling(context.leader, device);
  if (!cancels) co_return passed_on(cancels);
  if (*cancels) co_return Result<>();
  co_return co_await enable_echo_cancelling(context, device);
}

Task<Result<>> move_input(RequestContext& context, Uuid device, PagingSourceType type) {
  if (type == PagingSourceType::LineIn) co_return co_await set_up_input(context, device, type);
  if (!kind_of(type).is.talkback) co_return Result<>();

  const auto cancels = co_await param_cgi::get_echo_cancelling(context.leader, device);
  if (!cancels) co_return passed_on(cancels);
  if (*cancels) co_return Result<>();
  const auto remembered = co_await remember_audio_support(context, device);
  if (!remembered) co_return remembered;
  co_return co_await enable_echo_cancelling(context, device);
}

}  // namespace zoa_edge_api::paging_source
