#include "zoa-edge-api/api_clients/rpc/sip/sip_client.h"

#include "audio_common/logging.h"

namespace zoa_edge_api::sip {

namespace {

constexpr std::string_view target = "zoa_dezu_api::api_clients::rpc::sip";

// A value travels in both directions as the one member of an object.
struct Wrapper {
  std::string_view record, key;
  std::string_view subject;  // in error texts
};
template <class T>
constexpr Wrapper wrapper;
template <>
constexpr Wrapper wrapper<SipConfiguration>{"SipConfigurationRoot", "SIPConfiguration", "configuration"};
template <>
constexpr Wrapper wrapper<RegisteredSipAccount>{"SipAccountRoot", "SIPAccount", "account"};
template <>
constexpr Wrapper wrapper<std::string>{"SipAccountId", "SIPAccountId", "account id"};
template <>
constexpr Wrapper wrapper<SipAccountStatus>{"SipAccountStatusRoot", "SIPAccountStatus", "account status"};
template <>
constexpr Wrapper wrapper<std::vector<AudioCodec>>{"AudioCodecRoot", "AudioCodec", "audio codecs"};

template <class T>
struct Root {
  T content;
};
template <class T>
constexpr auto describe(json::As<Root<T>>) {
  return json::record(wrapper<T>.record, json::open, json::member(wrapper<T>.key, &Root<T>::content));
}

Task<Result<std::string>> send(LeaderClient& leader, const Uuid& device, std::string_view action,
                               std::string_view parameters = "{}") {
  return leader.send_device_proxy_request({.body = fmt::format(R"({{"ivcall:{}":{}}})", action, parameters),
                                           .content_type = "application/json",
                                           .method = "GET",
                                           .path = "quirn/call",
                                           .device_id = device});
}

template <class T>
Task<Result<std::string>> send_with(LeaderClient& leader, const Uuid& device, std::string_view action, const T& value) {
  return send(leader, device, action, json::sorted_compact(Root<T>{value}));
}

template <class T>
Result<T> unwrapped(const Result<std::string>& answer, const Uuid& device) {
  if (!answer) return passed_on(answer);
  auto root = json::read<Root<T>>(*answer);
  if (root) return std::move(root->content);
  // The reader's text may quote a password.
  audio_common::log::error(target, "The SIP {} does not read, from column {} on.", wrapper<T>.subject,
                           root.error().column);
  return internal_error("Failed to parse SIP {} for device with id {}", wrapper<T>.subject, text(device));
}

Result<> unread(const Result<std::string>& answer) {
  if (!answer) return passed_on(answer);
  return {};
}

}  // namespace

Task<Result<SipConfiguration>> get_sip_configuration(LeaderClient& leader, Uuid device) {
  const auto answer = co_await send(leader, device, "GetSIPConfiguration");
  co_return unwrapped<SipConfiguration>(answer, device);
}

Task<Result<>> set_sip_configuration(LeaderClient& leader, Uuid device, const SipConfiguration& configuration) {
  const auto answer = co_await send_with(leader, device, "SetSIPConfiguration", configuration);
  co_return unread(answer);
}

Task<Result<std::optional<RegisteredSipAccount>>> get_sip_account(LeaderClient& leader, Uuid device, std::string id) {
  const auto answer = co_await send_with(leader, device, "GetSIPAccount", id);
  if (!answer && is_not_found_error(answer.error())) co_return std::nullopt;
  auto account = unwrapped<RegisteredSipAccount>(answer, device);
  if (!account) co_return passed_on(account);
  co_return std::move(*account);
}

Task<Result<>> set_sip_account(LeaderClient& leader, Uuid device, const RegisteredSipAccount& account) {
  const std::string id = account.id;
  const auto answer = co_await send_with(leader, device, "SetSIPAccount", account);
  const auto answered = unwrapped<std::string>(answer, device);
  if (!answered) co_return passed_on(answered);
  if (*answered == id) co_return Result<>();
  co_return internal_error("Device {} stored the SIP account '{}' as '{}'", text(device), id, *answered);
}

Task<Result<>> remove_sip_account(LeaderClient& leader, Uuid device, std::string id) {
  const auto answer = co_await send_with(leader, device, "RemoveSIPAccount", id);
  if (!answer && is_not_found_error(answer.error())) co_return Result<>();
  co_return unread(answer);
}

Task<Result<SipAccountStatus>> get_sip_account_status(LeaderClient& leader, Uuid device, std::string id) {
  const auto answer = co_await send_with(leader, device, "GetSIPAccountStatus", id);
  co_return unwrapped<SipAccountStatus>(answer, device);
}

Task<Result<std::vector<AudioCodec>>> get_audio_codecs(LeaderClient& leader, Uuid device) {
  const auto answer = co_await send(leader, device, "GetAudioCodecs");
  co_return unwrapped<std::vector<AudioCodec>>(answer, device);
}

Task<Result<>> set_audio_codecs(LeaderClient& leader, Uuid device, const std::vector<AudioCodec>& codecs) {
  if (codecs.empty()) co_return failure(ErrorKind::RequestPayloadInvalid, "Expected atleast one audio codec");
  const auto answer = co_await send_with(leader, device, "SetAudioCodecs", codecs);
  co_return unread(answer);
}

bool is_not_found_error(const CallServiceError& error) {
  if (error.kind != ErrorKind::ProxyCgiError) return error.kind == ErrorKind::ResourceInstanceNotFound;
  const auto fault = json::read<SipError>(error.message);
  return fault && fault->is_not_found();
}

}  // namespace zoa_edge_api::sip
