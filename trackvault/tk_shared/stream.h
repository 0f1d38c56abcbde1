// Web-radio streams, the proxies through which they and downloads are fetched, and credentials. Plain values.
#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <variant>

#include "audio_common/content_ids.h"
#include "audio_common/url.h"
#include "json/json.h"

namespace trackvault::tk_shared {

using audio_common::Url;
using audio_common::WebRadioId;

// Whether credentials are written as they are or as "*****". Off at the start of a process, so that a
// program that forgets it leaks nothing; main turns it on before it starts a task, the server report
// turns it off for good. Read at every write, by any thread.
inline std::atomic<bool> reveal_credentials = false;

// One text of a user name and password pair.
struct Credential {
  std::string text;

  bool operator==(const Credential&) const = default;
};
constexpr auto describe(json::As<Credential>) {
  return json::text<Credential>(
      "a string",
      [](std::string_view text) -> std::expected<Credential, std::string> { return Credential{std::string(text)}; },
      [](const Credential& credential) { return reveal_credentials ? credential.text : std::string("*****"); });
}

struct Auth {
  Credential user, pass;

  bool operator==(const Auth&) const = default;
};
constexpr auto describe(json::As<Auth>) {
  return json::record("Auth", json::closed, json::member("user", &Auth::user), json::member("pass", &Auth::pass));
}

struct Proxy {
  Url url;
  std::optional<Auth> auth;

  bool operator==(const Proxy&) const = default;
};
constexpr auto describe(json::As<Proxy>) {
  return json::record("Proxy", json::closed, json::member("url", &Proxy::url), json::member("auth", &Proxy::auth));
}

// A stream's proxy: none, its own, or the store's default proxy at the moment of playing.
struct OverrideNone {
  bool operator==(const OverrideNone&) const = default;
};
struct UseDefault {
  bool operator==(const UseDefault&) const = default;
};
struct WhichProxy : std::variant<OverrideNone, Proxy, UseDefault> {
  using variant::variant;
};
constexpr auto describe(json::As<WhichProxy>) {
  return json::choice<WhichProxy>("WhichProxy", json::adjacent("kind", "data", json::open), "OverrideNone",
                                  "OverrideSpecific", "UseDefault");
}

struct StreamSettings {
  bool retry, repeat;

  bool operator==(const StreamSettings&) const = default;
};
constexpr auto describe(json::As<StreamSettings>) {
  return json::record("StreamSettings", json::closed, json::member("retry", &StreamSettings::retry),
                      json::member("repeat", &StreamSettings::repeat));
}

struct Stream {
  json::Value client_data = json::Object();
  Url url;
  std::optional<Auth> auth;  // for the stream's own address
  WhichProxy proxy;
  std::optional<StreamSettings> default_settings;
  std::optional<std::string> owner;
  std::optional<std::string> nice_name;

  bool operator==(const Stream&) const = default;
};
constexpr auto describe(json::As<Stream>) {
  return json::record("Stream", json::closed, json::member("clientData", &Stream::client_data, json::defaulted),
                      json::member("url", &Stream::url), json::member("auth", &Stream::auth),
                      json::member("proxy", &Stream::proxy), json::member("defaultSettings", &Stream::default_settings),
                      json::member("owner", &Stream::owner), json::member("niceName", &Stream::nice_name));
}

struct CreateStreamParams {
  WebRadioId id{audio_common::random_uuid()};
  Stream data;
};
constexpr auto describe(json::As<CreateStreamParams>) {
  return json::record("CreateStreamParams", json::closed, json::member("id", &CreateStreamParams::id, json::defaulted),
                      json::member("data", &CreateStreamParams::data));
}

}  // namespace trackvault::tk_shared
