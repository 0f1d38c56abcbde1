#include "dovedez/protocol/messages.h"

#include <fmt/format.h>

#include "base/text.h"

namespace dovedez::protocol {

namespace {

std::optional<client_proto::Request> content(client_proto::Envelope& envelope, client_proto::Request*) {
  if (envelope.has_response()) return std::nullopt;
  return std::move(*envelope.mutable_request());  // without a direction: a poll
}

template <class Envelope, class Response>
std::optional<Response> content(Envelope& envelope, Response*) {
  if (!envelope.has_response()) return std::nullopt;
  return std::move(*envelope.mutable_response());
}

std::string list(const auto& numbers) { return fmt::format("[{}]", fmt::join(numbers, ", ")); }

std::string status_text(const auto& response) {
  const std::string name = Status_Name(response.status());
  return name.empty() ? std::to_string(response.status()) : name;
}

std::string rendered(const common::Debug& debug) {
  return fmt::format("Debug {{ line: {}, file: {}, msg: {} }}", debug.line(), base::quoted(debug.file()),
                     base::quoted(debug.msg()));
}

std::string rendered(const common::FirmwareInfo& info) {
  return fmt::format("FirmwareInfo {{ version: {}, hwid: {}, crc: {} }}", base::quoted(info.version()),
                     base::quoted(info.hwid()), info.crc());
}

std::string rendered(const common::DeviceInfo& info) {
  return fmt::format("DeviceInfo {{ firmware: {}, rev_id: {}, dev_id: {}, unique_id: {} }}",
                     info.has_firmware() ? rendered(info.firmware()) : "None", info.rev_id(), info.dev_id(),
                     list(info.unique_id()));
}

std::string rendered_response(const auto& response, std::string_view own_fields) {
  return fmt::format("Response {{ status: {}, debug: {}, identifier: {}, {}, device_info: {} }}", status_text(response),
                     response.has_debug() ? rendered(response.debug()) : "None", response.identifier(), own_fields,
                     response.has_device_info() ? rendered(response.device_info()) : "None");
}

}  // namespace

std::string payload_of(client_proto::Request request) {
  client_proto::Envelope envelope;
  *envelope.mutable_request() = std::move(request);
  return envelope.SerializeAsString();
}

std::string payload_of(client_proto::Response response) {
  client_proto::Envelope envelope;
  *envelope.mutable_response() = std::move(response);
  return envelope.SerializeAsString();
}

std::string payload_of(loader_proto::Request request) {
  loader_proto::Envelope envelope;
  *envelope.mutable_request() = std::move(request);
  return envelope.SerializeAsString();
}

template <class Message>
std::optional<std::expected<Message, FrameError>> next_message(std::string& received) {
  using Envelope = std::conditional_t<std::is_same_v<Message, loader_proto::Response>, loader_proto::Envelope,
                                      client_proto::Envelope>;
  while (auto frame = next_frame(received)) {
    const auto payload = decode_frame(std::move(*frame));
    if (!payload) return std::unexpected(payload.error());
    const google::protobuf::LogSilencer quiet;  // it would print bad UTF-8 to standard error
    Envelope envelope;
    if (!envelope.ParseFromString(*payload)) return std::unexpected(FrameError{FrameError::Kind::Protobuf});
    if (auto message = content(envelope, static_cast<Message*>(nullptr))) return std::move(*message);
  }
  return std::nullopt;
}
template std::optional<std::expected<client_proto::Request, FrameError>> next_message(std::string&);
template std::optional<std::expected<client_proto::Response, FrameError>> next_message(std::string&);
template std::optional<std::expected<loader_proto::Response, FrameError>> next_message(std::string&);

ClickTimes& clicks_of(client_proto::Response& response, Button button) {
  ClickTimes* const lists[] = {response.mutable_mute(), response.mutable_volup(), response.mutable_voldown(),
                               response.mutable_ch1(),  response.mutable_ch2(),   response.mutable_ch3()};
  return *lists[std::size_t(button)];
}

DeviceInfo plain(const common::DeviceInfo& info) {
  DeviceInfo result{.rev_id = info.rev_id(), .dev_id = info.dev_id()};
  if (info.has_firmware()) result.firmware = {info.firmware().version(), info.firmware().hwid(), info.firmware().crc()};
  std::copy_n(info.unique_id().begin(), std::min<std::size_t>(info.unique_id_size(), result.unique_id.size()),
              result.unique_id.begin());
  return result;
}

std::string DeviceInfo::identity_lines() const {
  return fmt::format("dev_id={:#010x}\nrev_id={:#010x}\nunique_id=0x{:08x}\n", dev_id, rev_id,
                     fmt::join(unique_id, ""));
}

std::string rendered(const client_proto::Response& response) {
  return rendered_response(
      response,
      fmt::format("volup: {}, voldown: {}, mute: {}, ch1: {}, ch2: {}, ch3: {}, led_field: {}, echo_payload: {}",
                  list(response.volup()), list(response.voldown()), list(response.mute()), list(response.ch1()),
                  list(response.ch2()), list(response.ch3()), response.led_field(),
                  list(std::vector<std::uint8_t>(response.echo_payload().begin(), response.echo_payload().end()))));
}

std::string rendered(const loader_proto::Response& response) {
  return rendered_response(
      response, "firmware_info: " + (response.has_firmware_info() ? rendered(response.firmware_info()) : "None"));
}

}  // namespace dovedez::protocol
