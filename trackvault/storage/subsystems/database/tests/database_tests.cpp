#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <ranges>

#include "json/merge.h"
#include "trackvault/storage/subsystems/database/database.h"
#include "trackvault/tk_shared/stream.h"

namespace trackvault::storage::subsystems::database {
namespace {

using audio_common::music_tracklist;
using audio_common::random_uuid;

Track track(std::initializer_list<std::string> tags, std::optional<std::string> signature = {}) {
  return {.filename = "a.mp3", .tags = tags, .signature = std::move(signature)};
}
Tracklist tracklist(std::initializer_list<std::string> tags, std::vector<TracklistRow> rows = {}) {
  return {.tags = tags, .rows = std::move(rows)};
}
TracklistRow row(const TrackId& track) { return {.id = {random_uuid()}, .track_id = track}; }

template <class T>
std::string reason(const Result<T>& result) {
  return result ? "done" : result.error().reason;
}

// A client that got the whole state once and applies every change that it hears of.
class Listener {
 public:
  explicit Listener(const Database& database) : state_(json::Object{{"db", json::value(database.content())}}) {}

  void hear(const Changes& changes) {
    for (const ContentChange& change : changes) hear(change);
  }
  void hear(const Deletion& deletion) {
    hear(deletion.changes);
    // The store itself reports these.
    for (const DeletedTrack& track : deletion.tracks) {
      state_.object()->find("db")->object()->find("tracks")->object()->erase(text(track.id.uuid));
    }
  }

  // Null and absent are the same to a client: a merge deletes what is null.
  bool has_state_of(const Database& database) const {
    return without_nulls(*state_.find("db")) == without_nulls(json::value(database.content()));
  }

 private:
  static json::Value without_nulls(const json::Value& value) {
    if (!value.object()) return value;
    json::Object kept;
    for (const auto& [key, member] : *value.object()) {
      if (!member.is_null()) kept.set(key, without_nulls(member));
    }
    return kept;
  }

  void hear(const ContentChange& change) {
    json::Value* at = &state_;
    const std::string path = change.path_text();
    if (!path.empty()) {
      for (const auto key : std::views::split(path, '/')) at = &(*at->object())[std::string_view(key)];
    }
    if (const auto* set = std::get_if<SetValue>(&change.kind))
      *at = set->value;
    else if (const auto* merge = std::get_if<MergeValue>(&change.kind))
      json::merge(*at, merge->value);
    else
      change_rows(*at, json::value(change.kind));
  }

  static void change_rows(json::Value& tracklist, const json::Value& params) {
    json::Array& rows = *tracklist.object()->find("rows")->array();
    json::Array moved;
    if (const json::Value* ids = params.find("ids")) {
      const auto is_named = [&](const json::Value& row) {
        return std::ranges::find(*ids->array(), *row.find("id")) != ids->array()->end();
      };
      std::ranges::copy_if(rows, std::back_inserter(moved), is_named);
      std::erase_if(rows, is_named);
    } else {
      moved = *params.find("newRows")->array();
    }
    const json::Value* target = params.find("target");
    if (!target) return;
    const std::string& kind = *target->find("kind")->string();
    auto place = kind == "First" ? rows.begin() : rows.end();
    if (kind == "AfterRowId") {
      place =
          std::ranges::find_if(rows, [&](const json::Value& row) { return *row.find("id") == *target->find("data"); });
      ++place;
    }
    rows.insert(place, moved.begin(), moved.end());
  }

  json::Value state_;
};

// The rules that tie tracks to tracklists.
void expect_consistent(const Database& database) {
  for (const auto& [id, tracklist] : database.content().tracklists) {
    EXPECT_FALSE(tracklist->tags.empty());
    EXPECT_TRUE(!tracklist->library || tracklist->tags.contains(text(id)));
    std::set<TracklistRowId> ids;
    for (const TracklistRow& row : tracklist->rows) {
      EXPECT_TRUE(ids.insert(row.id).second);
      const auto track = database.track(row.track_id);
      EXPECT_TRUE(track && track->tags.intersects(tracklist->tags));
    }
  }
  for (const auto& [id, track] : database.tracks()) EXPECT_FALSE(track->tags.empty());
}

TEST(Database, ListenersEndUpWithTheWholeState) {
  std::mt19937 random(7);
  const auto pick = [&](const auto& records) { return std::next(records.begin(), random() % records.size())->first; };
  const std::vector<std::string> tags = {"music", "announcements", "rock", "jazz"};
  const auto some_tags = [&] { return TagSelection{tags[random() % 4], tags[random() % 4]}; };

  Database database;
  Listener listener(database);
  for (int step = 0; step < 3000; ++step) {
    const auto& [_1, _2, tracklists, tracks, _3, _4, _5, _6] = database.content();
    const TracklistId list = tracklists.empty() ? TracklistId{} : pick(tracklists);
    switch (random() % 10) {
      case 0:
      case 1:
      case 2:
        listener.hear(
            database.add_track({}, {.tags = some_tags(), .signature = std::to_string(random() % 40)}).changes);
        break;
      case 3: {
        Tracklist created{.tags = some_tags(), .library = random() % 2 == 0};
        const bool trusted = random() % 2 == 0;
        if (trusted && !tracks.empty()) created.rows = {row(pick(tracks)), row(pick(tracks))};
        const auto changes =
            database.create_tracklist({random_uuid()}, created, trusted ? Rows::trusted : Rows::from_api);
        if (changes) listener.hear(*changes);
        break;
      }
      case 4:
        if (random() % 4 == 0) listener.hear(database.delete_tracklist(list));
        break;
      case 5:
        if (!tracks.empty()) listener.hear(*database.remove_tags(some_tags(), {pick(tracks), pick(tracks)}));
        break;
      case 6:
        if (!tracks.empty()) listener.hear(database.mark_track_broken(pick(tracks)).value_or(Changes()));
        break;
      default: {
        auto editor = database.row_editor(list);
        if (!editor || tracks.empty()) break;
        const auto& rows = database.tracklist(list)->rows;
        const Target targets[] = {First(), Last(), rows.empty() ? Target() : Target(rows[random() % rows.size()].id)};
        const Target& target = targets[random() % 3];
        std::set<TracklistRowId> ids;
        for (const TracklistRow& row : rows) {
          if (random() % 3 == 0) ids.insert(row.id);
        }
        const TracklistInstanceMethod methods[] = {InsertRowsParams{{row(pick(tracks))}, target},
                                                   MoveRowsParams{ids, target}, RemoveRowsParams{ids}};
        auto changes = editor->apply(methods[random() % 3]);
        if (!changes) break;
        push_segment(*changes, text(list));
        push_segment(*changes, "db/tracklists");
        listener.hear(*changes);
      }
    }
  }
  expect_consistent(database);
  EXPECT_TRUE(listener.has_state_of(database));
}

TEST(Database, TracksOfOneFileAreOneTrack) {
  Database database;
  const TrackId first = database.add_track({}, track({"music"}, "s")).id;
  EXPECT_EQ(database.tracklist(music_tracklist)->rows.size(), 1);

  const AddedTrack again = database.add_track({}, track({"rock"}, "s"));
  EXPECT_EQ(again.id, first);
  EXPECT_FALSE(again.created);
  EXPECT_EQ(database.track(first)->tags, (TagSelection{"music", "rock"}));
  EXPECT_EQ(database.tracklist(music_tracklist)->rows.size(), 1);

  // Without signatures nothing says that two tracks are the same.
  EXPECT_TRUE(database.add_track({}, track({"rock"})).created);
  EXPECT_TRUE(database.add_track({}, track({"rock"})).created);

  const auto removed = database.remove_tags({"music", "rock"}, {first});
  ASSERT_TRUE(removed);
  EXPECT_EQ(removed->tracks, (std::vector<DeletedTrack>{{first, "s"}}));
  EXPECT_EQ(database.track_with_signature("s"), std::nullopt);
}

TEST(Database, RefusalsLeaveItAsItWas) {
  Database database;
  const TrackId rock = database.add_track({}, track({"rock"})).id;
  const TrackId jazz = database.add_track({}, track({"jazz"})).id;
  const TracklistRow there = row(rock);
  const TracklistId list{random_uuid()};
  ASSERT_TRUE(database.create_tracklist(list, tracklist({"rock"}, {there}), Rows::from_api));
  ASSERT_TRUE(database.create_stream({random_uuid()}, {}));
  const std::string before = json::compact(database.content());

  const auto create = [&](const TracklistId& id, Tracklist list, Rows rows = Rows::from_api) {
    return reason(database.create_tracklist(id, std::move(list), rows));
  };
  const TracklistId fresh{random_uuid()};
  EXPECT_EQ(create(list, tracklist({"rock"})), "IdAlreadyInUse");
  EXPECT_EQ(create(fresh, tracklist({})), "InvalidTracklistTags");
  EXPECT_EQ(create(fresh, tracklist({"rock"}, {there, there})), "IdAlreadyInUse");
  EXPECT_EQ(create(fresh, tracklist({"rock"}, {row({random_uuid()})})), "ExistingIdRequired");
  EXPECT_EQ(create(fresh, tracklist({"rock"}, {row(jazz)})), "IncompatibleTags");
  Tracklist library = tracklist({}, {row(jazz), row({random_uuid()})});
  library.library = true;
  EXPECT_EQ(create(fresh, library), "UnsupportedParameterCombination");
  EXPECT_EQ(create(fresh, library, Rows::trusted), "ExistingIdRequired");  // the jazz track gets no tag

  const auto edit = [&](TracklistInstanceMethod method) { return reason(database.row_editor(list)->apply(method)); };
  EXPECT_EQ(edit(InsertRowsParams{{there}, Last()}), "IdAlreadyInUse");
  EXPECT_EQ(edit(InsertRowsParams{{row(jazz)}, Last()}), "IncompatibleTags");
  EXPECT_EQ(edit(InsertRowsParams{{row(rock)}, TracklistRowId{random_uuid()}}), "ExistingIdRequired");
  EXPECT_EQ(edit(MoveRowsParams{{there.id}, there.id}), "ExistingIdRequired");

  EXPECT_EQ(json::compact(database.content()), before);
}

TEST(Database, RowsMoveInTheirOrder) {
  Database database;
  const TrackId id = database.add_track({}, track({"rock"})).id;
  const std::vector<TracklistRow> rows = {row(id), row(id), row(id), row(id)};
  const TracklistId list{random_uuid()};
  ASSERT_TRUE(database.create_tracklist(list, tracklist({"rock"}, rows), Rows::from_api));
  const std::set<TracklistRowId> moved = {rows[0].id, rows[2].id};

  ASSERT_TRUE(database.row_editor(list)->apply(MoveRowsParams{moved, rows[1].id}));
  EXPECT_EQ(database.tracklist(list)->rows, (std::vector{rows[1], rows[0], rows[2], rows[3]}));
  ASSERT_TRUE(database.row_editor(list)->apply(MoveRowsParams{moved, First()}));
  EXPECT_EQ(database.tracklist(list)->rows, (std::vector{rows[0], rows[2], rows[1], rows[3]}));
}

TEST(Database, MergesAllOrNothing) {
  reveal_credentials = true;
  Database database;
  const TrackId id = database.add_track({}, track({"music"})).id;
  const WebRadioId radio{random_uuid()};
  const auto stream = json::read<Stream>(R"({"url":"http://a","proxy":{"kind":"UseDefault"},"auth":["u","p"]})");
  ASSERT_TRUE(stream && database.create_stream(radio, *stream));
  Listener listener(database);
  const std::string before = json::compact(database.content());

  const auto merge = [&](std::string stream_patch, std::string track) {
    const auto patch = json::read<json::Value>(
        fmt::format(R"({{"streams":{{"{}":{}}},"tracks":{{"{}":{{"clientData":{{"a":1,"b":null}}}}}},"players":null,)"
                    R"("tracklists":{{"{}":{{"clientData":{{"x":{{}}}},"defaultOrder":null}}}}}})",
                    text(radio.uuid), stream_patch, track, text(music_tracklist.uuid)));
    return database.merge(*patch);
  };
  EXPECT_EQ(reason(merge(R"({"url":null})", text(id.uuid))), "MissingField");
  EXPECT_EQ(reason(merge("{}", text(random_uuid()))), "ExistingIdRequired");
  EXPECT_EQ(json::compact(database.content()), before);

  const auto merged = merge(R"({"url":"HTTP://B","niceName":"n"})", text(id.uuid));
  ASSERT_TRUE(merged);
  EXPECT_EQ(merged->streams, std::vector{radio});
  EXPECT_EQ(database.stream(radio)->url.text(), "http://b/");
  EXPECT_EQ(database.stream(radio)->auth->pass.text, "p");
  EXPECT_EQ(json::compact(database.track(id)->client_data), R"({"a":1})");
  listener.hear(merged->changes);
  EXPECT_TRUE(listener.has_state_of(database));
}

TEST(Database, CopiesAreIndependent) {
  Database database;
  const TrackId id = database.add_track({}, track({"music"})).id;
  Database copy = database.in_memory_copy();
  copy.mark_track_broken(id);
  EXPECT_FALSE(database.track(id)->broken);
  const auto before = database.revision();
  database.take_over(std::move(copy));
  EXPECT_TRUE(database.track(id)->broken);
  EXPECT_GT(database.revision(), before);
}

TEST(Database, TriggerActionsAreFoundByUuid) {
  Database database;
  const TriggerAction action{.client_data = {}, .action = PlayTracklist{music_tracklist, 1}};
  const std::string id = random_trigger_action_id();
  ASSERT_TRUE(database.create_trigger_action(id, action));
  EXPECT_TRUE(database.trigger_action(text(*audio_common::parse_uuid(id))));
  EXPECT_FALSE(database.trigger_action(text(random_uuid())));
  database.delete_trigger_actions(id + ",");
  EXPECT_FALSE(database.trigger_action(id));
}

TEST(Database, OffersNoPasswordToTheScheduler) {
  Database database;
  const WebRadioId radio{random_uuid()};
  const auto stream = json::read<Stream>(
      R"({"url":"http://x:secret@a","proxy":{"kind":"UseDefault"},"auth":["u","secret"],"clientData":{"name":"n"}})");
  ASSERT_TRUE(stream && database.create_stream(radio, *stream));
  const IntervalStates states = database.interval_states();
  EXPECT_EQ(states.at("music").type, IntervalStateType::library);
  const std::string offered = json::compact(states.at(text(radio.uuid)));
  EXPECT_TRUE(offered.starts_with(R"({"niceName":"n","type":"webstream","belongsTo":"music","owner":"ZOADezu",)"
                                  R"("url":"http://a/","auth":{)"))
      << offered;
  EXPECT_NE(offered.find(R"("streamIdPassSha256":")"), std::string::npos) << offered;
  EXPECT_EQ(offered.find("secret"), std::string::npos) << offered;
}

}  // namespace
}  // namespace trackvault::storage::subsystems::database
