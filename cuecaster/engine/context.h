// The state that the scheduler's tasks share: the tick, the API, and the links to the two brokers. Whoever reads or
// changes it holds its mutex for one whole operation, so that nobody sees a configuration half applied; nothing under
// the mutex waits for a network. Created by the service, which outlives all its tasks; loop thread only.
#pragma once

#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "audio_common/clock.h"
#include "cuecaster/engine/executor.h"
#include "cuecaster/engine/ipc.h"
#include "cuecaster/engine/notifications.h"
#include "cuecaster/model/time_source.h"
#include "postwire/postwire_client.h"

namespace cuecaster::engine {

using audio_common::Task;

struct CuecasterContext {
  CuecasterContext(const audio_common::asio::any_io_executor& loop, std::string configuration_file,
                   std::shared_ptr<const model::SchedulerConfigFile> stored, Executor executor,
                   postwire::PostWireClient external_broker, audio_common::Clock& clock);

  const model::SchedulerConf& configuration() const { return stored->scheduler_config; }
  DateTime now() const;  // by the time source
  model::OngoingState ongoing_state() const { return executor.current_state(capabilities); }

  audio_common::Mutex mutex;
  audio_common::Clock& clock;
  const std::string configuration_file;                      // its path
  std::shared_ptr<const model::SchedulerConfigFile> stored;  // what the file holds; never null
  Executor executor;
  Ipc ipc;
  postwire::PostWireClient external_broker;
  std::optional<std::string> site_id;  // once the site settings have been read
  model::CapabilitiesByService capabilities;
  model::TimeSource time_source;
  WebSocketClients clients;
  std::uint32_t next_client_number = 0;
};

// Each service's states without the activities that it doesn't know; whole where it hasn't said what it knows.
void send_state_to_services(const model::CapabilitiesByService& capabilities, Ipc& ipc, const ServiceStates& states);

// The executor's states and the source that is chosen, for services that start and after every change.
void publish_states(CuecasterContext& context);
void notify_ongoing_state(const CuecasterContext& context);

// Chooses a source of the ongoing music, or none, and publishes what that changes.
std::expected<void, ApiError> set_active_source_index(CuecasterContext& context, std::optional<std::uint64_t> index);

// The file then holds the new configuration or, after an error, still the old one.
Task<std::expected<void, ApiError>> save_configuration(std::shared_ptr<const model::SchedulerConfigFile> file,
                                                       std::string path);

}  // namespace cuecaster::engine
