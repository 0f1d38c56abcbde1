#include "zoa-edge-api/api_clients/rpc/param_cgi/param_cgi.h"

#include "audio_common/logging.h"
#include "base/text.h"

namespace zoa_edge_api::param_cgi {

namespace {

constexpr std::string_view target = "zoa_dezu_api::api_clients::rpc::param_cgi";
constexpr std::string_view audio_support = "AudioSource.A0.AudioSupport";
constexpr std::string_view echo_cancelling = "AudioSource.A0.VerevizProcessing.EchoCancellingEnabled";
constexpr std::string_view full_duplex_input = "root.AudioSource.A0.AudioSupport=yes&root.Audio.DuplexMode=full";
constexpr std::string_view no_input = "root.AudioSource.A0.AudioSupport=no";

Task<Result<std::string>> ask(LeaderClient& leader, const Uuid& device, std::string_view action,
                              std::string_view rest) {
  return leader.send_device_proxy_request(
      {.method = "GET", .path = fmt::format("dizo-cgi/param.cgi?action={}{}", action, rest), .device_id = device});
}

Task<Result<>> update(LeaderClient& leader, Uuid device, std::string values) {
  const auto answer = co_await ask(leader, device, "update&", values);
  if (!answer) co_return passed_on(answer);
  co_return Result<>();
}

std::optional<std::string_view> value_in(std::string_view answer, std::string_view name) {
  if (!answer.starts_with(fmt::format("{}=", name))) return std::nullopt;
  return base::trimmed(answer.substr(name.size() + 1));
}

}  // namespace

Task<Result<bool>> get_echo_cancelling(LeaderClient& leader, Uuid device) {
  const auto answer = co_await ask(leader, device, "list&group=", echo_cancelling);
  if (!answer) co_return passed_on(answer);
  const auto value = value_in(*answer, echo_cancelling);
  if (value == "yes" || value == "no") co_return value == "yes";
  if (base::trimmed(*answer) == fmt::format("# Error: Error -1 getting param in group '{}'", echo_cancelling)) {
    co_return false;
  }
  if (!value) audio_common::log::warn(target, "Failed to get echo cancelling. Error response: {}", *answer);
  co_return internal_error("Failed to get echo cancelling");
}

Task<Result<bool>> get_audio_support(LeaderClient& leader, Uuid device) {
  const auto answer = co_await ask(leader, device, "list&group=", audio_support);
  if (!answer) co_return passed_on(answer);
  const auto value = value_in(*answer, audio_support);
  if (!value) co_return internal_error("Failed to get input gain.");
  co_return value == "yes";
}

Task<Result<>> enable_audio_support_full_duplex(LeaderClient& leader, Uuid device) {
  return update(leader, device, std::string(full_duplex_input));
}

Task<Result<>> disable_audio_support(LeaderClient& leader, Uuid device) {
  return update(leader, device, std::string(no_input));
}

Task<Result<>> enable_echo_cancelling(LeaderClient& leader, Uuid device) {
  return update(leader, device, fmt::format("{}&{}=yes", full_duplex_input, echo_cancelling));
}

Task<Result<>> disable_echo_cancelling(LeaderClient& leader, Uuid device) {
  return update(leader, device, fmt::format("{}=no&{}", echo_cancelling, no_input));
}

}  // namespace zoa_edge_api::param_cgi
