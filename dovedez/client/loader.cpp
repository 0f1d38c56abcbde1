#include "dovedez/client/loader.h"

#include "dovedez/client/attempts.h"
#include "dovedez/client/firmware_image.h"
#include "dovedez/protocol/messages.h"

namespace dovedez::client::loader {

namespace {

namespace loader_proto = protocol::loader_proto;
using loader_proto::Request;
using loader_proto::Response;

constexpr std::string_view log_target = "dovedez::client::loader";
constexpr std::string_view accepted_hwid = "9BA";
constexpr std::uint64_t bits_of_exchange = 6090;
constexpr std::size_t row_size = 256;
constexpr int sends_of_row = 6;
constexpr auto erase_time = 2s;
constexpr auto start_time = 200ms;  // of the bootloader after a reset, and of the application

Request request_of(loader_proto::LoaderCommand command, std::uint32_t identifier = 0) {
  Request request;
  request.set_cmd(command);
  request.set_identifier(identifier);
  return request;
}

bool condemns_app(const Response& response) {
  return response.status() == loader_proto::FirmwareVerifyError ||
         response.status() == loader_proto::FirmwareNotFoundError;
}

Task<Result<Response>> send(const LoaderLink& link, const Request& request) {
  Attempts<Response> attempts{.log_target = log_target,
                              .timeout = link.response_timeout,
                              .clear_arrived = [&port = link.app.link] { port.received().clear(); }};
  switch (request.cmd()) {
    case loader_proto::Reset:
      attempts.count = 1;
      break;
    case loader_proto::EraseApp:
      attempts.timeout += erase_time;
      // The question before it is answered as often as it was asked, and rows must not be sent into an erase.
      // What goes beyond that number is the erase's own answer after all.
      attempts.is_stale = [repetitions = attempts.count - 1](const Response& response) mutable {
        return (response.has_device_info() || response.has_firmware_info() || condemns_app(response)) &&
               repetitions-- > 0;
      };
      break;
    case loader_proto::WriteRow:
      attempts.count = 1;
      attempts.is_stale = [row = request.identifier()](const Response& response) {
        return response.identifier() != 0 && response.identifier() < row;
      };
      break;
    case loader_proto::VerifyApp:
      // An answer to something else would condemn a good application.
      attempts.is_stale = [](const Response& response) {
        return response.identifier() != 0 || response.has_device_info();
      };
      break;
    default:
      break;
  }
  return send_with_retries(link.app.link, link.runtime.clock(), protocol::payload_of(request), std::move(attempts));
}

Task<Result<Response>> send(const LoaderLink& link, loader_proto::LoaderCommand command, std::uint32_t identifier = 0) {
  return send(link, request_of(command, identifier));
}

// For a command whose answer only acknowledges it.
Task<Result<>> command(const LoaderLink& link, loader_proto::LoaderCommand what, std::chrono::milliseconds pause = 0s) {
  const Result<Response> answer = co_await send(link, what);
  if (!answer) co_return failure(answer.error());
  if (pause > 0s) co_await link.runtime.clock().sleep(pause);
  co_return Result<>();
}

Request row_request(std::size_t offset, std::string_view bytes) {
  Request request = request_of(loader_proto::WriteRow, offset / row_size + 1);
  loader_proto::Row& row = *request.mutable_row();
  row.set_address(offset);
  for (std::size_t word = 0; word < bytes.size(); word += 8)
    row.add_data(protocol::little_endian(bytes.substr(word, 8)));
  return request;
}

// False when the row was given up.
Task<Result<bool>> write_row(const LoaderLink& link, const Request& request) {
  for (int sends = 0; sends < sends_of_row; ++sends) {
    Result<Response> answer = co_await send(link, request);
    if (!answer && answer.error().is_lost_or_broken()) {
      log::warn(log_target, "Ask for retransmission because no or broken response was received");
      answer = co_await send(link, loader_proto::Retransmit, request.identifier());
    }
    if (!answer) co_return failure(answer.error());
    if (answer->identifier() == request.identifier()) co_return true;
    log::warn(log_target, "Retry because response identifier ({}) and expected identifier ({}) did not match.",
              answer->identifier(), request.identifier());
  }
  co_return false;
}

void announce_upload(const FirmwareHeader& header) {
  log::info(log_target, "Upload app with version {} and HWID {}", header.version, header.hwid);
  if (header.version.contains("-g") || header.version.contains("-dirty"))
    log::warn(log_target, "Currently using an untagged version");
  if (header.version.ends_with("-dirty")) log::error(log_target, "Currently using a version with uncommited changes");
}

}  // namespace

LoaderLink open_link(Runtime& runtime, utils::SerialLink serial, std::optional<std::chrono::milliseconds> poll_period) {
  const auto baud_rate = serial.baud_rate();
  return {runtime,
          {protocol::Link::start(runtime, std::move(serial)), baud_rate, poll_period},
          response_timeout(bits_of_exchange, baud_rate, log_target)};
}

Task<Result<>> reset_accessory(const LoaderLink& link) { return command(link, loader_proto::Reset, start_time); }

Task<Result<protocol::DeviceInfo>> device_info(const LoaderLink& link) {
  const Result<Response> answer = co_await send(link, loader_proto::LoaderDeviceInfo);
  if (!answer) co_return failure(answer.error());
  if (!answer->has_device_info())
    co_return failure(Other{"Device info should be returned on LoaderDeviceInfo command"});
  co_return protocol::plain(answer->device_info());
}

bool check_hwid(const protocol::DeviceInfo& info) {
  const std::string hwid = info.firmware ? info.firmware->hwid : "";
  if (hwid != accepted_hwid) log::warn(log_target, "Device with unknown HWID {}", hwid);
  return hwid == accepted_hwid;
}

Task<Result<bool>> verify_firmware(const LoaderLink& link, std::string_view image) {
  const Result<Response> answer = co_await send(link, loader_proto::VerifyApp);
  if (!answer) {
    const auto* const refused = answer.error().as<LoaderResponse>();
    if (!refused || !condemns_app(*refused->response)) co_return failure(answer.error());
    const Response& refusal = *refused->response;
    log::info(log_target, "Verification failed: {}", refusal.has_debug() ? refusal.debug().msg() : "Bad app firmware");
    co_return false;
  }
  if (!answer->has_firmware_info()) co_return false;
  const auto header = parse_firmware_header(image);
  if (!header) co_return failure(header.error());
  const std::uint32_t programmed = answer->firmware_info().crc();
  if (programmed != header->crc)
    log::info(log_target, "Currently programmed app firmware crc {:#x} did not match the required one {:#x}",
              programmed, header->crc);
  co_return programmed == header->crc;
}

Task<Result<>> erase_step(const LoaderLink& link) { return command(link, loader_proto::EraseApp); }

Task<Result<Upload>> upload_firmware(const LoaderLink& link, std::string_view image) {
  const auto header = check_image(image);
  if (!header) co_return failure(header.error());
  announce_upload(*header);
  Upload upload;
  for (std::size_t offset = 0; offset < image.size(); offset += row_size) {
    const std::string_view bytes = image.substr(offset, row_size);
    log::info(log_target, "Write {} bytes at address {:#010x}/{:#010x}", bytes.size(), header->start_address + offset,
              header->start_address + image.size());
    const Request request = row_request(offset, bytes);
    const Result<bool> acknowledged = co_await write_row(link, request);
    if (!acknowledged) co_return failure(acknowledged.error());
    if (!*acknowledged) ++upload.rows_given_up;
  }
  co_return upload;
}

Task<Result<ClientHandle>> jump_to_app(const LoaderLink& link) {
  const Result<> jumped = co_await command(link, loader_proto::JumpToApp, start_time);
  if (!jumped) co_return failure(jumped.error());
  co_return start_app_client(link.runtime, link.app);
}

Task<Result<>> jump_to_system_bootloader(const LoaderLink& link) {
  return command(link, loader_proto::JumpToSystemBootloader);
}

}  // namespace dovedez::client::loader
