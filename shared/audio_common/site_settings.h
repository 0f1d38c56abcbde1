// The site that this device belongs to. The file appears when the site is created and is deleted
// with it; what it says never changes in between. Both waits are tasks of the loop.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "audio_common/uuid.h"
#include "json/json.h"

namespace audio_common {

struct SiteSettings {
  Uuid site_id;
  std::string mqtt_broker_host;
  std::uint16_t mqtt_broker_port = 0;
  std::optional<std::string> mqtt_psk;  // a key: never logged or published
  bool is_leader = false;
};
constexpr auto describe(json::As<SiteSettings>) {
  return json::record("SiteSettings", json::open, json::member("siteId", &SiteSettings::site_id),
                      json::member("mqttBrokerHost", &SiteSettings::mqtt_broker_host),
                      json::member("mqttBrokerPort", &SiteSettings::mqtt_broker_port),
                      json::member("mqttPsk", &SiteSettings::mqtt_psk),
                      json::member("isLeader", &SiteSettings::is_leader));
}

class SiteSettingsFile {
 public:
  static constexpr std::string_view default_path = "/etc/vereviz/zuzov-idiz/settings.json";

  SiteSettingsFile(std::string path, std::string_view log_target, Clock& clock = system_clock())
      : path_(std::move(path)), log_target_(log_target), clock_(clock) {}

  // Without waiting; empty where there is no site.
  std::expected<std::optional<SiteSettings>, std::string> read() const;
  // Looks once a second until the file can be read; a faulty one is logged each time.
  Task<SiteSettings> wait_until_readable();
  // Ends when the file has been deleted: the site is gone. Also when that happened before the call.
  Task<> wait_until_deleted();

 private:
  bool exists() const;
  Task<bool> watch_directory();  // false when it can't be watched

  std::string path_;
  std::string log_target_;
  Clock& clock_;
};

}  // namespace audio_common
