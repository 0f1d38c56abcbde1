#include "trackvault/tk_webserver/parse_incoming.h"

#include "base/text.h"
#include "trackvault/tk_shared/content_error.h"

namespace trackvault::tk_webserver {

namespace {

using namespace content_store;
using http::JsonRpc;
using Parsed = std::expected<ApiCall, ApiError>;

template <class T>
std::expected<T, ApiError> read(const json::Value& value) {
  auto record = json::read<T>(value);
  if (!record) return std::unexpected(audio_common::parse_error(record.error()));
  return std::move(*record);
}

// A call whose only content is the body, as the record T.
template <class Call, class T = Call>
Parsed from_body(std::string_view, JsonRpc& request) {
  auto record = read<T>(request.params.body);
  if (!record) return std::unexpected(std::move(record.error()));
  return Call{std::move(*record)};
}

template <class Call>
Parsed from_id(std::string_view id, JsonRpc&) {
  return Call{std::string(id)};
}

// {"method": "insertRows", "params": {...}}
template <class Method>
std::expected<Method, ApiError> read_method(JsonRpc& request) {
  return read<Method>(json::Object{{"method", std::move(request.method)}, {"params", std::move(request.params.body)}});
}

Parsed merge(std::string_view, JsonRpc& request) { return DbMerge{std::move(request.params.body)}; }

Parsed migrate_to_external(std::string_view, JsonRpc&) { return MigrateToExternal{}; }

Parsed remove_tracklist(std::string_view id, JsonRpc&) {
  const auto tracklist = audio_common::parse_tracklist_id(id);
  if (!tracklist) return std::unexpected(malformed_uuid_error(id));
  return RemoveTracklist{*tracklist};
}

Parsed remove_stream(std::string_view id, JsonRpc&) {
  const auto uuid = audio_common::parse_uuid(id);
  if (!uuid) return std::unexpected(malformed_uuid_error(id));
  return RemoveStream{{*uuid}};
}

Parsed tracklist_method(std::string_view id, JsonRpc& request) {
  const auto tracklist = audio_common::parse_tracklist_id(id);
  if (!tracklist) return std::unexpected(malformed_uuid_error(id));
  auto method = read_method<TracklistInstanceMethod>(request);
  if (!method) return std::unexpected(std::move(method.error()));
  TracklistMethod call{.id = *tracklist};
  call.method = std::move(*method);
  return call;
}

Parsed player_method(std::string_view id, JsonRpc& request) {
  auto method = read_method<PlayerInstanceMethod>(request);
  if (!method) return std::unexpected(std::move(method.error()));
  return PlayerMethod{std::string(id), std::move(*method)};
}

constexpr std::string_view any_method = "*";

struct Entry {
  std::string_view path;  // "{}" at its end stands for an id
  std::string_view method;
  Parsed (*parse)(std::string_view id, JsonRpc& request);
};

// The whole vocabulary of the API; the first entry that fits counts.
constexpr Entry entries[] = {
    {"db", "merge", merge},
    {"db/tracklists", "create", from_body<CreateTracklistParams>},
    {"db/streams", "create", from_body<CreateStreamParams>},
    {"db/players", "create", from_body<CreatePlayerInstanceParams>},
    {"db/triggerActions", "create", from_body<CreateTriggerActionParams>},
    {"db/tags", "remove", from_body<RemoveTagsParams>},
    {"db/defaultProxy", "set", from_body<SetDefaultProxy, std::optional<Proxy>>},
    {"db/allowApiCallsOverExternalMqtt", "set", from_body<SetAllowApiCallsOverExternalMqtt, bool>},
    {"device/storageLocation", "migrateToExternal", migrate_to_external},
    {"db/tracklists/{}", "remove", remove_tracklist},
    {"db/streams/{}", "remove", remove_stream},
    {"db/players/{}", "remove", from_id<RemovePlayer>},
    {"db/triggerActions/{}", "remove", from_id<RemoveTriggerAction>},
    {"db/tracklists/{}", any_method, tracklist_method},
    {"state/players/{}", any_method, player_method},
};

// The id, or an empty text where the entry has none; nothing when the path is another one.
std::optional<std::string_view> match(std::string_view pattern, std::string_view path) {
  const bool has_id = pattern.ends_with("{}");
  if (!has_id) return pattern == path ? std::optional<std::string_view>("") : std::nullopt;
  pattern.remove_suffix(2);
  if (!path.starts_with(pattern)) return std::nullopt;
  path.remove_prefix(pattern.size());
  return path.find('/') == path.npos ? std::optional(path) : std::nullopt;
}

// API-call: ["db", "foo", "create"]
ApiError unknown_call_error(const JsonRpc& request) {
  std::string segments;
  for (const std::string_view segment : base::split(request.params.path, '/')) segments += base::quoted(segment) + ", ";
  segments += base::quoted(request.method);
  return audio_common::unknown_resource_type_error("API-call: [" + segments + "]");
}

}  // namespace

Parsed parse_api_call(JsonRpc request) {
  for (const Entry& entry : entries) {
    const auto id = match(entry.path, request.params.path);
    if (id && (entry.method == any_method || entry.method == request.method)) return entry.parse(*id, request);
  }
  return std::unexpected(unknown_call_error(request));
}

}  // namespace trackvault::tk_webserver
