// The messages inside the frames: into payloads, out of a receive buffer, and into the log. Free of state.
#pragma once

#include "dovedez/buttons.h"
#include "dovedez/protocol/client_proto.pb.h"
#include "dovedez/protocol/device_info.h"
#include "dovedez/protocol/frame.h"
#include "dovedez/protocol/loader_proto.pb.h"

namespace dovedez::protocol {

// The message in its envelope.
std::string payload_of(client_proto::Request request);
std::string payload_of(client_proto::Response response);
std::string payload_of(loader_proto::Request request);
inline constexpr std::string_view plain_poll = "";

// The next message of this type, or the error of one frame; empty while more bytes are needed. Messages of the other
// direction are passed over. For both responses and the application's request.
template <class Message>
std::optional<std::expected<Message, FrameError>> next_message(std::string& received);

using ClickTimes = google::protobuf::RepeatedField<std::uint32_t>;
ClickTimes& clicks_of(client_proto::Response& response, Button button);

DeviceInfo plain(const common::DeviceInfo& info);

// "Response { status: Ok, debug: None, ... }"
std::string rendered(const client_proto::Response& response);
std::string rendered(const loader_proto::Response& response);

}  // namespace dovedez::protocol
