#include "trackvault/content_store/player_registry.h"

#include <algorithm>

#include "audio_common/local_time.h"
#include "audio_common/logging.h"
#include "base/text.h"
#include "trackvault/tk_shared/content_error.h"

namespace trackvault::content_store {

namespace log = audio_common::log;

namespace {

constexpr std::string_view store_target = "trackvault::trackvault";
constexpr std::string_view log_target = "trackvault::trackvault::player::player_controller";

// Contexts of one priority take each other's place.
constexpr std::uint32_t queue_priority = 0;
constexpr std::uint32_t track_priority = 2;
constexpr std::uint32_t web_radio_priority = 3;

// What the audio routing service takes as the name of a source.
bool is_source_name(std::string_view id) {
  return !id.empty() && id.size() <= 30 && std::ranges::all_of(id, base::is_letter_or_digit);
}

struct Activity {
  Uuid id;
  SchedulingReason reason;
};

// One that is named twice, perhaps in another spelling, keeps its first place and has the last reason.
std::vector<Activity> activities_of(const PlayerStates& states) {
  std::vector<Activity> activities;
  std::map<Uuid, std::size_t> places;
  for (const auto& [name, params] : states) {
    const auto id = audio_common::parse_tracklist_id(name);
    if (!id) {
      log::warn(log_target, "Failed to parse activity id {}: {}", name, id.error());
      continue;
    }
    const auto [place, is_new] = places.try_emplace(id->uuid, activities.size());
    if (is_new) activities.push_back({id->uuid});
    activities[place->second].reason = params.reason();
  }
  return activities;
}

}  // namespace

const PlayerContext* PlayerRegistry::PlayerEntry::find_context(const Uuid& id) const {
  const auto found = std::ranges::find_if(contexts, [&](const auto& slot) { return slot.second.id() == id; });
  return found == contexts.end() ? nullptr : &found->second;
}
PlayerContext* PlayerRegistry::PlayerEntry::find_context(const Uuid& id) {
  return const_cast<PlayerContext*>(std::as_const(*this).find_context(id));
}

PlayerRegistry::PlayerEntry* PlayerRegistry::find(const std::string& id) {
  const auto found = players_.find(id);
  return found == players_.end() ? nullptr : &found->second;
}

Result<void> PlayerRegistry::spawn(const std::string& id) {
  if (!is_source_name(id)) return std::unexpected(invalid_source_name_error(id));
  if (players_.contains(id)) return std::unexpected(id_already_in_use_error(id, "players"));
  PlayerEntry& player = players_[id];
  player.contexts.emplace(queue_priority, QueueContext());
  player.handle = factory_.create(id);
  return {};
}

void PlayerRegistry::remove(const std::string& id, std::chrono::milliseconds unregister_time) {
  if (players_.erase(id)) factory_.remove(id, unregister_time);
}

std::map<std::string, PlayerState> PlayerRegistry::states() const {
  std::map<std::string, PlayerState> states;
  for (const auto& [id, player] : players_) states.emplace_hint(states.end(), id, player.state);
  return states;
}

Result<void> PlayerRegistry::set_states(const std::string& id, const PlayerStates& states) {
  PlayerEntry* player = find(id);
  if (!player) return std::unexpected(audio_common::resource_id_not_found_error(id, "players"));
  std::vector<Activity> activities = activities_of(states);
  const std::set<Uuid> known = std::exchange(player->activities, {});
  for (const Activity& activity : activities) player->activities.insert(activity.id);
  std::erase_if(player->contexts, [&](const auto& slot) {
    return slot.first != queue_priority && !player->activities.contains(slot.second.id());
  });

  // An activity that begins takes the place of an earlier one, which comes back when the place is free again. Of those
  // that wait for it the last one takes it first, and of those that begin the last one keeps it.
  const auto is_known = [&](const Activity& activity) { return known.contains(activity.id); };
  const auto begun = std::ranges::stable_partition(activities, is_known);
  std::reverse(activities.begin(), begun.begin());
  for (const Activity& activity : activities) {
    if (player->find_context(activity.id)) continue;
    auto made = make_context(activity.id, activity.reason);
    if (!made || (is_known(activity) && player->contexts.contains(made->priority))) continue;
    player->contexts.insert_or_assign(made->priority, std::move(made->context));
  }

  look_again(*player);
  return {};
}

void PlayerRegistry::look_again(PlayerEntry& player) const {
  if (!player.current_context) return player.handle->play();
  const PlayerContext* current = player.find_context(*player.current_context);
  if (current && std::holds_alternative<WebRadioContext>(*current)) {
    // It has no end to wait for. The contexts use up what they give: copies are asked. If only the radio can play, they
    // replace the originals, without what came in vain: it would all be played as soon as it can.
    Contexts contexts = player.contexts;
    ItemSearch search(database_, storage_);
    const auto next = take_item(contexts, search);
    if (next && next->second == current->id()) {
      player.contexts = std::move(contexts);
      return;
    }
  } else if (current) {
    return;
  }
  leave_item(player);
}

void PlayerRegistry::leave_item(PlayerEntry& player) {
  player.current_context.reset();
  player.handle->force_next();
}

std::optional<PlayerRegistry::NewContext> PlayerRegistry::make_context(const Uuid& activity,
                                                                       const SchedulingReason& reason) const {
  if (database_.tracklist({activity})) return NewContext{track_priority, TracklistContext({activity}, reason)};
  if (const auto action = database_.trigger_action(text(activity))) {
    if (std::holds_alternative<PlayTracklist>(action->action)) {
      return NewContext{track_priority, TriggerActionContext(activity, reason)};
    }
    log::warn(log_target, "QueueAndSetPlaying is not allowed in states.");
    return std::nullopt;
  }
  if (database_.stream({activity})) return NewContext{web_radio_priority, WebRadioContext({activity}, reason)};
  log::warn(log_target,
            "Failed to create player context. The activity id {}, does not match any tracklist, trigger action, or "
            "webradio.",
            text(activity));
  return std::nullopt;
}

Result<void> PlayerRegistry::handle_trigger(const std::string& id, const HandleTrigger& trigger) {
  PlayerEntry* player = find(id);
  if (!player) return std::unexpected(audio_common::resource_id_not_found_error(id, "players"));
  const auto* rows = std::get_if<InsertRowsParams>(&trigger.action);
  if (rows && !std::holds_alternative<Last>(rows->target)) {
    log::error(log_target, "Only target last is supported for QueueAndPlay.");
  } else if (!storage_.is_available()) {
    log::warn(log_target, "SD card is expected but not available. Skipping trigger.");
  } else if (rows) {
    queue_tracks(*player, *rows, trigger.reason);
  } else {
    play_slot(*player, trigger.id, std::get<PlayTracklist>(trigger.action));
  }
  return {};
}

void PlayerRegistry::play_slot(PlayerEntry& player, const Uuid& trigger_id, const PlayTracklist& slot) {
  PlayerContext* context = player.find_context(trigger_id);
  if (!context) {
    log::warn(log_target, "Received tracklist trigger for non-existent context with id {}", text(trigger_id));
    return;
  }
  auto* releases = std::get_if<TriggerActionContext>(context);
  if (!releases) {
    log::warn(log_target, "Received tracklist trigger for non trigger action context with id {}", text(trigger_id));
    return;
  }
  releases->add_tracks(slot.number_of_tracks);
  look_again(player);
}

void PlayerRegistry::queue_tracks(PlayerEntry& player, const InsertRowsParams& rows,
                                  const std::optional<SchedulingReason>& reason) {
  auto& queue = std::get<QueueContext>(player.contexts.at(queue_priority));
  for (const TracklistRow& row : rows.new_rows) {
    if (queue.append(row.track_id, reason)) continue;
    log::warn(log_target, "Queue has more than 100 items. Discarding the oldest.");
  }
  look_again(player);
}

void PlayerRegistry::on_content_changed(std::span<const WebRadioId> changed) {
  for (auto& [id, player] : players_) {
    bool lost_item = false;
    for (auto& [priority, context] : player.contexts) {
      const bool keeps_item = context.follow({database_, changed});
      lost_item |= !keeps_item && player.current_context == context.id();
    }
    lost_item ? leave_item(player) : look_again(player);
  }
}

void PlayerRegistry::skip_stored_tracks() {
  for (auto& [id, player] : players_) {
    const PlayerContext* current = player.current_context ? player.find_context(*player.current_context) : nullptr;
    if (current && !std::holds_alternative<WebRadioContext>(*current)) player.handle->force_next();
  }
}

void PlayerRegistry::on_handshake(const std::string& id, std::shared_ptr<rpc::RpcTransport> connection) {
  PlayerEntry* player = find(id);
  if (!player) {
    log::error(store_target, "Received handshake from unknown player. Possibly removed during startup.");
    return;
  }
  player->handle->attach(std::move(connection));
  player->handle->play();
}

std::optional<GetNextReply> PlayerRegistry::get_next(const std::string& id) {
  PlayerEntry* player = find(id);
  if (!player) {
    log::info(store_target,
              "Player was likely removed during playback. Returning None from get_next, but the player has probably "
              "already stopped and will not receive this reply.");
    return std::nullopt;
  }
  ItemSearch search(database_, storage_);
  if (const auto next = take_item(player->contexts, search)) {
    player->current_context = next->second;
    return hand_out(id, *player, next->first, std::move(search.path));
  }

  player->current_context.reset();
  set_current(id, *player, std::nullopt);
  if (search.tracklists == 0) return std::nullopt;
  return get_next_reply::ReportError{search.rows > 0
                                         ? PlayerErrorClass::UnableToPlayTracklistsWithNoExistingAndWorkingTracks
                                         : PlayerErrorClass::UnableToPlayEmptyTracklists};
}

std::optional<std::pair<NextItem, Uuid>> PlayerRegistry::take_item(Contexts& contexts, ItemSearch& search) const {
  const bool has_files = storage_.is_available();
  for (auto& [priority, context] : contexts) {
    if (!has_files && !std::holds_alternative<WebRadioContext>(context)) {
      log::info(log_target, "Skipping context. Storage unavailable.");
      continue;
    }
    if (auto item = context.next_item(search)) return std::pair(std::move(*item), context.id());
  }
  return std::nullopt;
}

GetNextReply PlayerRegistry::hand_out(const std::string& id, PlayerEntry& player, const NextItem& item,
                                      std::string path) {
  const auto now = audio_common::local_now(clock_).time;
  if (const auto* row = std::get_if<TracklistRow>(&item.what)) {
    set_current(id, player, PlayerCurrent{CurrentTrack{*row}, item.reason, now});
    return get_next_reply::File{std::move(path), row->track_id};
  }

  const WebRadioId& radio = std::get<WebRadioId>(item.what);
  const auto stream = database_.stream(radio);
  set_current(id, player, PlayerCurrent{CurrentStream{.web_radio_id = radio}, item.reason, now});
  std::optional<Proxy> proxy;
  if (const auto* own = std::get_if<Proxy>(&stream->proxy)) proxy = *own;
  if (std::holds_alternative<UseDefault>(stream->proxy)) proxy = database_.default_proxy();
  return get_next_reply::Stream{{stream->url}, stream->auth, std::move(proxy)};
}

void PlayerRegistry::set_current(const std::string& id, PlayerEntry& player, std::optional<PlayerCurrent> current) {
  player.state.current = std::move(current);
  publish_(id, player.state);
}

std::optional<TrackId> PlayerRegistry::on_event(const std::string& id, TKPlayerEvent event) {
  PlayerEntry* player = find(id);
  if (!player) {
    log::warn(store_target, "Event for player that does not exist? {}", id);
    return std::nullopt;
  }
  if (const auto* broken = std::get_if<TrackId>(&event)) return *broken;

  auto& current = player->state.current;
  CurrentStream* stream = current ? std::get_if<CurrentStream>(&current->item) : nullptr;
  if (auto* status = std::get_if<PlayerStatus>(&event)) player->state.status = std::move(*status);
  if (auto* metadata = std::get_if<Metadata>(&event); metadata && stream) stream->metadata = std::move(*metadata);
  if (auto* status = std::get_if<StreamingStatus>(&event); status && stream) stream->status = std::move(*status);
  publish_(id, player->state);
  return std::nullopt;
}

}  // namespace trackvault::content_store
