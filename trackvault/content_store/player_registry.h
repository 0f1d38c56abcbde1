// The store's players: what each does, where its next item comes from, and the hand on its process.
//
// Owned by the store object; the loop's thread. Whatever changes here is published at once.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>

#include "audio_common/clock.h"
#include "trackvault/content_store/player.h"
#include "trackvault/content_store/player_context.h"
#include "trackvault/tk_shared/player.h"
#include "trackvault/tk_shared/player_messages.h"
#include "trackvault/tk_shared/player_state.h"

namespace trackvault::content_store {

using storage::Result;

class PlayerRegistry {
 public:
  // Takes the changed state of a player.
  using PublishState = std::function<void(const std::string& id, const PlayerState& state)>;

  PlayerRegistry(const Database& database, const storage::TrackStorage& storage, PlayerFactory& factory,
                 PublishState publish, const audio_common::Clock& clock)
      : database_(database), storage_(storage), factory_(factory), publish_(std::move(publish)), clock_(clock) {}

  // --- which players there are
  Result<void> spawn(const std::string& id);
  // Ends its process; the audio routing service has that long to let go of its source.
  void remove(const std::string& id, std::chrono::milliseconds unregister_time);
  std::map<std::string, PlayerState> states() const;

  // --- what they are to play
  Result<void> set_states(const std::string& id, const PlayerStates& states);
  Result<void> handle_trigger(const std::string& id, const HandleTrigger& trigger);
  // Players leave an item that is no longer theirs; others look again. `changed` are streams with new settings.
  void on_content_changed(std::span<const WebRadioId> changed);
  void skip_stored_tracks();

  // --- what their processes say
  void on_handshake(const std::string& id, std::shared_ptr<rpc::RpcTransport> connection);
  // Empty: nothing to play.
  std::optional<GetNextReply> get_next(const std::string& id);
  // Gives the track that the player found to be broken.
  std::optional<TrackId> on_event(const std::string& id, TKPlayerEvent event);

 private:
  using Contexts = std::map<std::uint32_t, PlayerContext>;  // by priority: the lowest number is asked first
  struct PlayerEntry {
    PlayerState state;
    Contexts contexts;
    std::set<Uuid> activities;            // the ongoing ones, as the scheduler named them last
    std::optional<Uuid> current_context;  // it gave the item being played
    std::unique_ptr<Player> handle;

    const PlayerContext* find_context(const Uuid& id) const;
    PlayerContext* find_context(const Uuid& id);
  };
  struct NewContext {
    std::uint32_t priority;
    PlayerContext context;
  };

  PlayerEntry* find(const std::string& id);
  std::optional<NewContext> make_context(const Uuid& activity, const SchedulingReason& reason) const;
  void play_slot(PlayerEntry& player, const Uuid& trigger_id, const PlayTracklist& slot);
  void queue_tracks(PlayerEntry& player, const InsertRowsParams& rows, const std::optional<SchedulingReason>& reason);
  // Wakes an idle player. One that plays leaves its item only when the item's context is gone, or when it is a web
  // radio and something that stands before it can play.
  void look_again(PlayerEntry& player) const;
  static void leave_item(PlayerEntry& player);
  // Of the first context that has something to play now, and that context's id.
  std::optional<std::pair<NextItem, Uuid>> take_item(Contexts& contexts, ItemSearch& search) const;
  GetNextReply hand_out(const std::string& id, PlayerEntry& player, const NextItem& item, std::string path);
  void set_current(const std::string& id, PlayerEntry& player, std::optional<PlayerCurrent> current);

  const Database& database_;
  const storage::TrackStorage& storage_;
  PlayerFactory& factory_;
  PublishState publish_;
  const audio_common::Clock& clock_;
  std::map<std::string, PlayerEntry, std::less<>> players_;
};

}  // namespace trackvault::content_store
