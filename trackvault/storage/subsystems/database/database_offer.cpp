// What the scheduler may use: players, tracklists, streams and trigger actions.
#include <array>
#include <fmt/ranges.h>
#include <openssl/sha.h>

#include "trackvault/storage/subsystems/database/database.h"

namespace trackvault::storage::subsystems::database {

namespace {

constexpr std::string_view default_owner = "ZOADezu";

std::optional<std::string> display_name(const auto& record) {
  if (record.nice_name) return record.nice_name;
  const json::Value* name = record.client_data.find("name");
  if (!name || !name->string()) return std::nullopt;
  return *name->string();
}

std::string sha256(std::string_view text) {
  std::array<unsigned char, SHA256_DIGEST_LENGTH> digest;
  SHA256(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest.data());
  return fmt::format("{:02x}", fmt::join(digest, ""));
}

// Tells the scheduler that the credentials changed, without telling them.
json::Value auth_digest(const std::string& stream_id, const std::optional<Auth>& auth) {
  if (!auth) return nullptr;
  return json::Object{{"user", auth->user.text}, {"streamIdPassSha256", sha256(stream_id + auth->pass.text)}};
}

IdSet ids_of(const auto& records) {
  IdSet set;
  for (const auto& [id, record] : records) set.ids.insert(set.ids.end(), id);
  return set;
}

}  // namespace

IdSet Database::player_instances() const { return ids_of(content_.players); }
IdSet Database::trigger_action_instances() const { return ids_of(content_.trigger_actions); }

IntervalStates Database::interval_states() const {
  IntervalStates states;
  for (const auto& [id, tracklist] : content_.tracklists) {
    const auto& tags = tracklist->tags.tags();
    states.emplace(text(id), IntervalState{
                                 .nice_name = display_name(*tracklist),
                                 .type = tracklist->library ? IntervalStateType::library : IntervalStateType::playlist,
                                 .belongs_to = tags.empty() ? "" : *tags.begin(),
                                 .owner = tracklist->owner.value_or(std::string(default_owner)),
                             });
  }
  for (const auto& [id, stream] : content_.streams) {
    std::string id_text = text(id.uuid);
    states.emplace(id_text, IntervalState{
                                .nice_name = display_name(*stream),
                                .type = IntervalStateType::webstream,
                                .belongs_to = "music",
                                .owner = stream->owner.value_or(std::string(default_owner)),
                                .url = stream->url.text_without_credentials(),
                                .auth = auth_digest(id_text, stream->auth),
                            });
  }
  return states;
}

}  // namespace trackvault::storage::subsystems::database
