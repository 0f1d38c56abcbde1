#include "cuecaster/engine/context.h"

#include "audio_common/local_time.h"
#include "audio_common/logging.h"
#include "base/files.h"

namespace cuecaster::engine {

CuecasterContext::CuecasterContext(const audio_common::asio::any_io_executor& loop, std::string configuration_file,
                                   std::shared_ptr<const model::SchedulerConfigFile> stored, Executor executor,
                                   postwire::PostWireClient external_broker, audio_common::Clock& clock)
    : mutex(loop),
      clock(clock),
      configuration_file(std::move(configuration_file)),
      stored(std::move(stored)),
      executor(std::move(executor)),
      ipc(loop),
      external_broker(std::move(external_broker)) {}

DateTime CuecasterContext::now() const {
  const auto* virtual_time = std::get_if<model::VirtualTime>(&time_source);
  return virtual_time ? virtual_time->virtual_now : audio_common::local_now(clock);
}

void send_state_to_services(const model::CapabilitiesByService& capabilities, Ipc& ipc, const ServiceStates& states) {
  for (const auto& [service, instances] : states) {
    const auto known = capabilities.find(service);
    if (known == capabilities.end()) {
      audio_common::log::info(
          "cuecaster::cuecaster_context",
          "Capabilities for service {} not yet received. Falling back to sending full state information.", service);
      ipc.set_state(service, instances);
      continue;
    }
    InstanceStates understood = instances;
    for (auto& [instance, activities] : understood) {
      std::erase_if(activities, [&](const auto& activity) {
        return !known->second.interval_states.contains(activity.first) &&
               !known->second.trigger_actions.contains(activity.first);
      });
    }
    ipc.set_state(service, understood);
  }
}

void publish_states(CuecasterContext& context) {
  send_state_to_services(context.capabilities, context.ipc, context.executor.states());
  context.ipc.set_active_source_index(context.executor.active_source_index());
}

void notify_ongoing_state(const CuecasterContext& context) {
  if (context.clients.empty()) return;
  send_to_all(context.clients, build_notification({ongoing_state_path, context.ongoing_state()}));
}

std::expected<void, ApiError> set_active_source_index(CuecasterContext& context, std::optional<std::uint64_t> index) {
  const auto changed = context.executor.set_active_source_index(index);
  if (!changed) return std::unexpected(changed.error());
  if (*changed) publish_states(context);
  return {};
}

Task<std::expected<void, ApiError>> save_configuration(std::shared_ptr<const model::SchedulerConfigFile> file,
                                                       std::string path) {
  const auto save = [&]() -> std::expected<void, ApiError> {
    const std::string text = json::compact(*file);
    // What a request held lies deeper here, and a file that nests too deep would keep the service from starting again.
    if (auto readable = json::read<json::Value>(std::string_view(text)); !readable) {
      json::Error& error = readable.error();
      error.line = error.column = 0;  // in the file, not in the request
      return std::unexpected(audio_common::parse_error(error));
    }
    const auto replaced = base::replace_file(path, text);
    if (!replaced) return std::unexpected(audio_common::failed_to_save_file_error(path, replaced.error().message()));
    return {};
  };
  auto saved = co_await audio_common::blocking(save);
  co_return saved;
}

}  // namespace cuecaster::engine
