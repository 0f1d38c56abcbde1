// What players play, and in which order.
#include "trackvault/content_store/tests/fixture.h"

namespace trackvault::content_store {
namespace {

class Playing : public StoreTest {
 protected:
  Playing() { EXPECT_EQ(call(CreatePlayerInstanceParams{"a", {}}), ""); }

  std::string add_action(TriggerActionKind action) {
    CreateTriggerActionParams params{.data = {.client_data = json::Object(), .action = std::move(action)}};
    EXPECT_EQ(call(params), "");
    return params.id;
  }
  WebRadioId add_radio() {
    const WebRadioId id{audio_common::random_uuid()};
    EXPECT_EQ(call(CreateStreamParams{id, {.url = *Url::parse("http://radio/"), .proxy = UseDefault()}}), "");
    return id;
  }
  void trigger(const std::string& action) { store.on_scheduler_trigger(TriggerMessage{action, "a", {"s"}, {"e"}}); }
  static TriggerActionKind announcement(std::vector<TrackId> tracks) {
    InsertRowsParams rows{.target = Last()};
    for (const TrackId& track : tracks) rows.new_rows.push_back({.track_id = track});
    return rows;
  }
};

TEST_F(Playing, LinearOrderGoesRoundAndPassesOverWhatCantBePlayed) {
  const auto [one, two, three] = std::tuple(add_track("1"), add_track("2"), add_track("3"));
  const TracklistId list = add_tracklist({one, two, three});
  schedule({text(list)});
  EXPECT_EQ(next(4), "1 2 3 1 ");
  files().files.erase("2");
  EXPECT_EQ(next(2), "3 1 ");
  store.on_player_event("a", TKPlayerEvent(three));  // it is broken
  EXPECT_EQ(next(2), "1 1 ");

  const TracklistRowId playing = database().tracklist(list)->rows[0].id;
  players.take_commands();
  EXPECT_EQ(call(TracklistMethod{list, RemoveRowsParams{{playing}}}), "");
  EXPECT_EQ(players.take_commands(), "skip a, ");
  EXPECT_EQ(next(), "UnableToPlayTracklistsWithNoExistingAndWorkingTracks");
}

TEST_F(Playing, ShuffledOrderPlaysEachRowOnceBeforeItRepeats) {
  std::vector<TrackId> tracks;
  for (char name = 'a'; name < 'k'; ++name) tracks.push_back(add_track({name}));
  const TracklistId list = add_tracklist(tracks, TracklistOrder::Shuffle);
  schedule({text(list)});
  std::set<std::string> orders;
  for (int round = 0; round < 5; ++round) {
    std::string order = next(10);
    orders.insert(order);
    std::ranges::sort(order);
    EXPECT_EQ(order, "          abcdefghij");
  }
  EXPECT_GT(orders.size(), 1u);
  files().files.clear();
  EXPECT_EQ(next(), "UnableToPlayTracklistsWithNoExistingAndWorkingTracks");
}

TEST_F(Playing, AnnouncementsGoFirst) {
  const auto [song, one, two] = std::tuple(add_track("song"), add_track("1"), add_track("2", {"t", "other"}));
  const std::string action = add_action(announcement({one, two, one}));
  schedule({text(add_tracklist({song}))});
  players.take_commands();
  trigger(action);
  EXPECT_EQ(players.take_commands(), "play a, ");
  EXPECT_EQ(next(), "1");
  EXPECT_EQ(call(RemoveTagsParams{{two}, {"t", "other"}}), "");
  EXPECT_EQ(next(3), "1 song song ");

  for (int i = 0; i < 40; ++i) trigger(action);  // the queue holds 100, the oldest go
  schedule({});
  std::string queued;
  for (std::string name; (name = next()) != "-";) queued += name;
  EXPECT_EQ(queued, std::string(80 - 13, '1'));
}

TEST_F(Playing, SlotPlaysWhatItsTriggersRelease) {
  const TracklistId list = add_tracklist({add_track("1"), add_track("2"), add_track("3")});
  const std::string slot = add_action(PlayTracklist{list, 2});
  trigger(slot);  // comes before the state that it belongs to
  clock.advance(std::chrono::milliseconds(5900));
  schedule({slot});
  EXPECT_EQ(next(3), "1 2 - ");
  trigger(slot);
  EXPECT_EQ(next(3), "3 1 - ");

  schedule({});
  trigger(slot);
  clock.advance(std::chrono::seconds(6));
  schedule({slot});
  EXPECT_EQ(next(), "-");  // too late

  schedule({});
  for (int i = 0; i < 11; ++i) trigger(slot);
  schedule({slot});
  const std::string played = next(30);
  EXPECT_EQ(played.find('-'), 2 * 2 * 10u);  // ten of them were kept
}

TEST_F(Playing, SlotFollowsItsAction) {
  const auto [one, two] = std::tuple(add_track("1"), add_track("2"));
  const TracklistId list = add_tracklist({one}), other = add_tracklist({two});
  const std::string slot = add_action(PlayTracklist{list, 9});
  schedule({slot});
  trigger(slot);
  EXPECT_EQ(next(), "1");
  players.take_commands();
  EXPECT_EQ(call(RemoveTriggerAction{slot}), "");
  EXPECT_EQ(call(CreateTriggerActionParams{slot, {.action = PlayTracklist{other, 9}}}), "");
  EXPECT_EQ(call(RemoveTagsParams{{one}, {"nothing"}}), "");  // any change makes players look again
  EXPECT_EQ(players.take_commands(), "skip a, ");
  EXPECT_EQ(next(), "2");
}

TEST_F(Playing, ActivityThatBeginsTakesThePlaceOfAnother) {
  const std::string one = text(add_tracklist({add_track("1")})), two = text(add_tracklist({add_track("2")}));
  const std::string three = text(add_tracklist({add_track("3")}));
  struct {
    std::vector<std::string> ongoing;
    std::string plays, commands;
  } const steps[] = {
      {{one}, "1", "play a, "},
      {{one, two}, "2", "skip a, "},
      {{one, two}, "2", ""},
      {{one}, "1", "skip a, "},
      {{two, one}, "2", "skip a, "},
      {{}, "-", "skip a, "},
      // As after a restart, when all are new. When the last one ends, the one before it comes back.
      {{one, two, three}, "3", "play a, "},
      {{one, two}, "2", "skip a, "},
      {{}, "-", "skip a, "},
      {{three, two, one}, "1", "play a, "},
      {{three, two}, "2", "skip a, "},
      {{}, "-", "skip a, "},
      {{two, one, three}, "3", "play a, "},
      {{two, one}, "1", "skip a, "},
      {{}, "-", "skip a, "},
      {{one, two, one}, "2", "play a, "},
  };
  players.take_commands();
  for (const auto& step : steps) {
    schedule(step.ongoing);
    EXPECT_EQ(players.take_commands(), step.commands);
    EXPECT_EQ(next(), step.plays);
  }
}

TEST_F(Playing, OfAnActivityNamedTwiceTheLastReasonCounts) {
  const std::string list = text(add_tracklist({add_track("1")}));
  store.on_scheduler_trigger(SchedulerStates{{"a", {{list, {{"s"}, {"first"}}}, {list, {{"s"}, {"last"}}}}}});
  EXPECT_EQ(next(), "1");
  EXPECT_EQ(store.full_state().state.players.at("a").current->scheduling_reason, (SchedulingReason{{"s"}, {"last"}}));
}

TEST_F(Playing, PlayerThatTheSchedulerDoesNotNameStops) {
  schedule({text(add_tracklist({add_track("1")}))});
  EXPECT_EQ(next(), "1");
  schedule({}, "unknown");
  EXPECT_EQ(next(), "-");
}

// Nothing else: a track plays to its end.
TEST_F(Playing, WebRadioGivesWayToWhatCanPlay) {
  const WebRadioId radio = add_radio();
  const TracklistId list = add_tracklist({});
  const TrackId song = add_track("song"), gong = add_track("gong"), missing = add_track("missing");
  files().files.erase("missing");
  const std::string announcing = add_action(announcement({gong})), broken = add_action(announcement({missing}));
  const auto edit = [&](TracklistInstanceMethod method) { EXPECT_EQ(call(TracklistMethod{list, method}), ""); };
  struct {
    std::function<void()> happens;
    std::string commands, plays;
  } const steps[] = {
      {[&] { schedule({text(radio.uuid)}); }, "play a, ", "http://radio/"},
      {[&] {
         schedule({text(radio.uuid), text(list)});
       },
       "", "http://radio/"},  // it is empty
      {[&] { trigger(broken); }, "", "http://radio/"},
      {[&] {
         edit(InsertRowsParams{{{.track_id = song}}, Last()});
       },
       "skip a, ", "song"},
      {[&] { trigger(announcing); }, "", "gong"},
      {[&] { schedule({text(radio.uuid)}); }, "", "http://radio/"},
      {[&] { trigger(announcing), trigger(announcing); }, "skip a, play a, ", "gong"},
      {[&] {}, "", "gong"},
      {[&] {}, "", "http://radio/"},
      {[&] { EXPECT_EQ(call(RemoveStream{radio}), ""); }, "skip a, ", "-"},
      {[&] { trigger(announcing); }, "play a, ", "gong"},
  };
  players.take_commands();
  for (const auto& step : steps) {
    step.happens();
    EXPECT_EQ(players.take_commands(), step.commands) << &step - steps;
    EXPECT_EQ(next(), step.plays) << &step - steps;
  }
}

// As without a radio: a weekend's triggers of an empty list aren't played all at once when it gets its first track.
TEST_F(Playing, WhatCouldNotPlayBesideAWebRadioIsOver) {
  const WebRadioId radio = add_radio();
  const TracklistId list = add_tracklist({});
  const TrackId missing = add_track("missing");
  files().files.erase("missing");
  const std::string slot = add_action(PlayTracklist{list, 1}), announcing = add_action(announcement({missing}));
  schedule({text(radio.uuid), slot});
  EXPECT_EQ(next(), "http://radio/");
  players.take_commands();
  for (const std::string& action : {slot, slot, announcing}) trigger(action);
  files().files.insert("missing");
  EXPECT_EQ(call(TracklistMethod{list, InsertRowsParams{{{.track_id = missing}}, Last()}}), "");
  EXPECT_EQ(players.take_commands(), "");
  trigger(slot);
  EXPECT_EQ(players.take_commands(), "skip a, ");
  EXPECT_EQ(next(2), "missing http://radio/ ");
}

TEST_F(Playing, WithoutItsCardOnlyWebRadioPlays) {
  const WebRadioId radio = add_radio();
  const Proxy proxy{*Url::parse("http://proxy/")};
  const std::string list = text(add_tracklist({add_track("1")}));
  schedule({list, text(radio.uuid)});
  EXPECT_EQ(next(), "1");

  players.take_commands();
  files().has_card = false;
  store.skip_stored_tracks();
  EXPECT_EQ(players.take_commands(), "skip a, ");
  EXPECT_EQ(next(), "http://radio/");
  store.skip_stored_tracks();
  EXPECT_EQ(players.take_commands(), "");
  EXPECT_EQ(call(SetDefaultProxy{proxy}), "");
  EXPECT_EQ(players.take_commands(), "skip a, ");
  EXPECT_EQ(std::get<get_next_reply::Stream>(*store.get_next_for_player("a")).proxy, proxy);

  files().has_card = true;
  store.restart_scheduled_states();
  EXPECT_EQ(players.take_commands(), "skip a, ");
  EXPECT_EQ(next(), "1");
  schedule({list});
  files().has_card = false;
  EXPECT_EQ(next(), "-");
  players.take_commands();
  files().has_card = true;
  store.restart_scheduled_states();
  EXPECT_EQ(players.take_commands(), "play a, ");
  EXPECT_EQ(next(), "1");
}

TEST_F(Playing, SaysWhyNothingPlays) {
  EXPECT_EQ(next(), "-");
  schedule({text(add_tracklist({}))});
  EXPECT_EQ(next(), "UnableToPlayEmptyTracklists");
  EXPECT_EQ(next("unknown"), "-");
}

}  // namespace
}  // namespace trackvault::content_store
