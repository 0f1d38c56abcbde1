// The way to the site: its file for reading, its leader for every change, and through the leader its devices. Owned by
// the service, on the loop's thread; any number of calls may be under way. A call has no time limit of its own (the
// leader answers 504), is never repeated, and nothing of it is logged: bodies hold passwords.
#pragma once

#include <optional>
#include <string>

#include "audio_common/task.h"
#include "http/client.h"
#include "zoa-edge-api/api_clients/rpc/audio_site_client/audio_site.h"

namespace zoa_edge_api {

using audio_common::Task;

struct LeaderRequest {
  std::optional<std::string> body;
  std::string path;
  std::optional<std::string> content_type;
  std::string method;
};

struct DeviceProxyRequest {
  std::optional<std::string> body;
  std::optional<std::string> content_type;
  std::string method;
  std::string path;  // on the device, without the first slash; may have a query
  Uuid device_id;
};

struct ClassSettingPatch {
  std::string type = "classSetting";
  std::optional<float> gain_offset;  // dB
  std::optional<bool> mute;
};

// How a device refuses a call.
struct SipError {
  std::string fault, fault_code;
  std::optional<std::string> fault_sub_code;

  bool is_not_found() const {
    return fault == "env:Sender" && fault_code == "ter:InvalidArgVal" && fault_sub_code == "ter:NotFound";
  }
};
constexpr auto describe(json::As<SipError>) {
  return json::record("SipError", json::open, json::member("Fault", &SipError::fault),
                      json::member("FaultCode", &SipError::fault_code),
                      json::member("FaultSubCode", &SipError::fault_sub_code));
}

// For the log: a refusal may repeat what the device was sent, such as an account with its password.
std::string without_device_answer(const CallServiceError& error);

// Why an answer is no UTF-8; none when it is.
std::optional<std::string> utf8_error(std::string_view text);

struct LeaderPaths {
  std::string socket = "/run/sitewright-leader/httpproxy";
  std::string site_file = "/etc/vereviz/zuzov-idiz/v2_configuration.json";
};

class LeaderClient {
 public:
  explicit LeaderClient(audio_common::asio::any_io_executor executor, LeaderPaths paths = {})
      : paths_(std::move(paths)), client_(std::move(executor)) {}

  Result<AudioSite> read_audio_site_data() const { return read_audio_site_file(paths_.site_file); }
  // Whether a site with that stamp was read from the file that is there now.
  bool is_current(const std::optional<FileStamp>& stamp) const { return stamp && stamp == stamp_of(paths_.site_file); }

  // The body of a 2xx answer. A device's refusal that has no kind of its own is a ProxyCgiError with its body.
  Task<Result<std::string>> send_request(LeaderRequest request);
  Task<Result<>> send_json_patch_batch(std::string body);  // json::compact of a list of JsonPatchEntry
  // The leader may carry out a batch although its time was up, but it takes one after another. Returns when the site
  // shows whatever comes of the earlier ones, as far as the leader can be waited for.
  Task<> wait_for_late_batches();
  Task<Result<ClassSetting>> patch_class_setting(Uuid id, ClassSettingPatch patch);
  Task<Result<std::string>> send_device_proxy_request(DeviceProxyRequest request);  // the answer is UTF-8

 private:
  LeaderPaths paths_;
  http::Client client_;
};

}  // namespace zoa_edge_api
