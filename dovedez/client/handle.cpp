#include "dovedez/client/handle.h"

namespace dovedez::client {

std::string CommunicationStatistics::debug_text() const {
  return fmt::format("CommunicationStatistics {{ messages_sent: {}, no_responses: {}, errors: {} }}", messages_sent,
                     no_responses, errors);
}

Task<EventReceiver> ClientHandle::get_event_stream() const { return ask<command::GetEventStream>(*commands_); }
Task<ErrorReceiver> ClientHandle::get_error_stream() const { return ask<command::GetErrorStream>(*commands_); }
Task<Result<>> ClientHandle::set_leds(LedSet leds) const { return ask<command::SetLeds>(*commands_, leds); }
Task<CommunicationStatistics> ClientHandle::get_statistics() const { return ask<command::GetStatistics>(*commands_); }
Task<> ClientHandle::echo_random_data() const { return tell(*commands_, command::EchoRandomData{}); }
Task<Result<protocol::DeviceInfo>> ClientHandle::device_info() const { return ask<command::DeviceInfo>(*commands_); }
Task<> ClientHandle::set_pwm_pulse(std::uint32_t pulse) const { return tell(*commands_, command::SetPwmPulse{pulse}); }
Task<Result<>> ClientHandle::poll_now() const { return ask<command::PollNow>(*commands_); }
Task<PendingReply<Result<>>> ClientHandle::reset_device() const { return hand_over<command::ResetDevice>(*commands_); }

}  // namespace dovedez::client
