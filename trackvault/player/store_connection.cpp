#include "trackvault/player/store_connection.h"

#include "audio_common/logging.h"

namespace trackvault::player {

using audio_common::Task;
using namespace tk_shared;

StoreConnection::StoreConnection(const audio_common::asio::any_io_executor& executor, audio_common::Clock& clock,
                                 http::Client& client, const alsa_direct_syscalls::PcmConfig& pcm_config,
                                 audio_common::Stream stream)
    : link_(std::make_shared<rpc::RpcTransport>(executor, std::move(stream))),
      feedback_(std::make_shared<Feedback>(executor, link_)),
      handle_({executor, clock, client, link_, feedback_, pcm_config}),
      tasks_(executor) {}

Task<> StoreConnection::serve(std::string player_id) {
  tasks_.spawn(link_->run());
  const auto named = link_->notify(PlayerToManagerRequest(DizoSourceName{std::move(player_id)}));
  if (!named) co_return;
  while (const auto request = co_await link_->next_request()) co_await serve_request(*request);
  const std::string reason = link_->end() ? debug_text(*link_->end()) : "";
  audio_common::log::error("trackvault::player_main",
                           "Transport protocol or I/O error: {} Killing transport. Reconnect.", reason);
}

Task<> StoreConnection::serve_request(const rpc::Request& request) {
  const auto command = request.as<ManagerToPlayerRequest>();
  if (!command) {
    const std::string text = "route macro error receiving request " + debug_text(command.error());
    static_cast<void>(link_->respond_with_error(request, text));
    co_return;
  }
  if (std::holds_alternative<PlayParams>(*command)) co_await handle_.ensure_playback_task();
  if (std::holds_alternative<SkipRestOfCurrentParams>(*command)) co_await handle_.send_pipeline_command();
  if (std::holds_alternative<StopParams>(*command)) co_await handle_.abort_and_report_stopped();
  static_cast<void>(link_->acknowledge(request));  // a broken link shows at the next request
}

Task<> StoreConnection::stop() {
  co_await handle_.stop();
  co_await tasks_.stop();
}

}  // namespace trackvault::player
