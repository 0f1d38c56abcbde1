#include "zoa-edge-api/api_clients/rpc/audio_site_client/leader_client.h"

#include "base/text.h"
#include "json/utf8.h"

namespace zoa_edge_api {

constexpr auto describe(json::As<ClassSettingPatch>) {
  using P = ClassSettingPatch;
  return json::record("ClassSettingPatch", json::open, json::member("type", &P::type),
                      json::member("gainOffset", &P::gain_offset, json::omitted), json::member("mute", &P::mute));
}

namespace {

// Ten certificates are asked for at once, and their XML becomes a tree: a device must not decide how much that takes.
constexpr std::size_t longest_answer = std::size_t{4} << 20;

struct Utf8Fault {
  std::size_t valid_up_to;
  std::optional<std::size_t> length;  // none: the text ends inside a character
};

std::optional<Utf8Fault> find_utf8_fault(std::string_view text) {
  std::size_t at = 0;
  while (const auto character = json::decode_utf8(text.substr(at))) at += character->length;
  if (at == text.size()) return std::nullopt;

  // The fault is as long as the bytes that could still have become a character.
  const auto could_go_on = [&](std::size_t length) {
    const std::string begin(text.substr(at, length));
    return json::decode_utf8(begin + "\x80\x80\x80") || json::decode_utf8(begin + "\xa0\x80\x80");
  };
  std::size_t length = 0;
  while (at + length < text.size() && could_go_on(length + 1)) ++length;
  if (at + length == text.size()) return Utf8Fault{at};
  return Utf8Fault{at, std::max<std::size_t>(length, 1)};
}

std::string debug_decoded(std::string_view body) {
  const auto fault = find_utf8_fault(body);
  if (!fault) return fmt::format("Ok({})", base::quoted(body));
  return fmt::format("Err(Utf8Error {{ valid_up_to: {}, error_len: {} }})", fault->valid_up_to,
                     fault->length ? fmt::format("Some({})", *fault->length) : "None");
}

std::string text_or(std::string body, std::string_view substitute) {
  return json::is_utf8(body) ? std::move(body) : std::string(substitute);
}

CallServiceError device_failure(std::string body) {
  const auto error = json::read<SipError>(body);
  if (error && error->fault == "env:Sender" && error->fault_code == "ter:InvalidArgs")
    return {ErrorKind::RequestPayloadInvalid, text_or(std::move(body), "Error from proxied request.")};
  if (error && error->is_not_found())
    return {ErrorKind::ResourceInstanceNotFound, text_or(std::move(body), "Proxied resource not found.")};
  return {ErrorKind::ProxyCgiError, std::move(body)};
}

CallServiceError leader_failure(unsigned status, std::string body) {
  switch (status) {
    case 400:
      return {ErrorKind::RequestPayloadInvalid, "Received invalid response from audio site: " + debug_decoded(body)};
    case 404:
      return {ErrorKind::RequestInvalidEndpoint, "Resource id were not found in audio site."};
    case 409:
      return {ErrorKind::Conflict, "Destroy site is ongoing when attempting to send request to audio site."};
    case 504:
      return {ErrorKind::TimeOut, "Max timeout was reached when attempting to send request to audio site."};
    default:
      return {ErrorKind::InternalError, fmt::format("Received unhandled status code {} from audio site: {}", status,
                                                    text_or(std::move(body), "failed to parse response"))};
  }
}

}  // namespace

Task<Result<std::string>> LeaderClient::send_request(LeaderRequest request) {
  http::Outbound outbound{.method = std::move(request.method),
                          .url = "http://zuzov-idiz" + request.path,
                          .unix_socket = paths_.socket,
                          .body = std::move(request.body)};
  if (request.content_type) outbound.headers.add("Content-Type", std::move(*request.content_type));
  const auto opened = co_await client_.open(std::move(outbound));
  if (!opened) co_return failure(ErrorKind::IOError, "{}", opened.error().text);

  http::Download& answer = **opened;
  auto body = co_await answer.read_all(longest_answer);
  if (!body) co_return internal_error("{}", body.error().text);
  if (answer.is_success()) co_return std::move(*body);
  if (answer.headers().find("Status-Code-Origin")) co_return std::unexpected(device_failure(std::move(*body)));
  co_return std::unexpected(leader_failure(answer.status(), std::move(*body)));
}

Task<Result<>> LeaderClient::send_json_patch_batch(std::string body) {
  LeaderRequest request{std::move(body), "/v3.0", "application/vnd.dizo.zuzov-idiz.json-patch+json", "PATCH"};
  const auto answer = co_await send_request(std::move(request));
  if (!answer) co_return passed_on(answer);
  co_return Result<>();
}

Task<> LeaderClient::wait_for_late_batches() {
  constexpr int attempts = 2;
  for (int attempt = 0; attempt < attempts; ++attempt) {
    const auto behind = co_await send_json_patch_batch("[]");
    if (behind || behind.error().kind != ErrorKind::TimeOut) co_return;
  }
}

Task<Result<ClassSetting>> LeaderClient::patch_class_setting(Uuid id, ClassSettingPatch patch) {
  LeaderRequest request{json::compact(patch), "/v3.0/classSettings/" + text(id), "application/json", "PATCH"};
  const auto answer = co_await send_request(std::move(request));
  if (!answer) co_return passed_on(answer);
  auto changed = json::read<ClassSetting>(*answer);
  if (!changed) co_return failure(ErrorKind::RequestPayloadUnparsable, "{}", changed.error().message());
  co_return std::move(*changed);
}

Task<Result<std::string>> LeaderClient::send_device_proxy_request(DeviceProxyRequest request) {
  LeaderRequest proxied{std::move(request.body), fmt::format("/api/proxy/{}/{}", text(request.device_id), request.path),
                        std::move(request.content_type), std::move(request.method)};
  auto answer = co_await send_request(std::move(proxied));
  const auto why = answer ? utf8_error(*answer) : std::nullopt;
  if (why) co_return failure(ErrorKind::RequestPayloadUnparsable, "{}", *why);
  co_return answer;
}

std::string without_device_answer(const CallServiceError& error) {
  if (const auto fault = json::read<SipError>(error.message)) return "The device refused with " + fault->fault_code;
  return error.kind == ErrorKind::ProxyCgiError ? "The device refused" : error.text();
}

std::optional<std::string> utf8_error(std::string_view text) {
  const auto fault = find_utf8_fault(text);
  if (!fault) return std::nullopt;
  if (!fault->length) return fmt::format("incomplete utf-8 byte sequence from index {}", fault->valid_up_to);
  return fmt::format("invalid utf-8 sequence of {} bytes from index {}", *fault->length, fault->valid_up_to);
}

}  // namespace zoa_edge_api
