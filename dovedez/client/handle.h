// How the rest of the program reaches the accessory's application: through the queue of the one task that talks to it.
#pragma once

#include "dovedez/client/clicks.h"
#include "dovedez/client/error.h"
#include "dovedez/protocol/device_info.h"
#include "dovedez/requests.h"

namespace dovedez::client {

// Since the client's start. Every attempt counts.
struct CommunicationStatistics {
  std::uint64_t messages_sent = 0;
  std::uint32_t no_responses = 0, errors = 0;

  std::string debug_text() const;
};

using ErrorReceiver = Broadcast<ClientError>::Receiver;

namespace command {
struct GetEventStream : Asks<EventReceiver> {};
struct GetErrorStream : Asks<ErrorReceiver> {};
struct SetLeds : Asks<Result<>> {
  LedSet leds;
};
struct GetStatistics : Asks<CommunicationStatistics> {};
struct EchoRandomData {};
struct DeviceInfo : Asks<Result<protocol::DeviceInfo>> {};
struct SetPwmPulse {
  std::uint32_t pulse;
};
struct PollNow : Asks<Result<>> {};
struct ResetDevice : Asks<Result<>> {};
}  // namespace command

using ClientTaskCommand = std::variant<command::GetEventStream, command::GetErrorStream, command::SetLeds,
                                       command::GetStatistics, command::EchoRandomData, command::DeviceInfo,
                                       command::SetPwmPulse, command::PollNow, command::ResetDevice>;

class ClientHandle {
 public:
  // Wishes for a poll have a queue of one place: a wish is kept, and further ones merge with it.
  ClientHandle(Channel<ClientTaskCommand>& commands, Channel<std::monostate>& poll_wishes)
      : commands_(&commands), poll_wishes_(&poll_wishes) {}

  void poll_notify() const { poll_wishes_->try_send({}); }

  Task<EventReceiver> get_event_stream() const;
  // The errors of the polls that nobody waits for. Without a receiver such an error is a stop.
  Task<ErrorReceiver> get_error_stream() const;
  Task<Result<>> set_leds(LedSet leds) const;
  Task<CommunicationStatistics> get_statistics() const;
  Task<> echo_random_data() const;  // in every poll from now on
  Task<Result<protocol::DeviceInfo>> device_info() const;
  Task<> set_pwm_pulse(std::uint32_t pulse) const;  // goes along with the next set_leds
  Task<Result<>> poll_now() const;
  Task<PendingReply<Result<>>> reset_device() const;  // ends when the command is in the queue

 private:
  Channel<ClientTaskCommand>* commands_;
  Channel<std::monostate>* poll_wishes_;
};

}  // namespace dovedez::client
