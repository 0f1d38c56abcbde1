#include "trackvault/storage/subsystems/database/server_report.h"

#include <fmt/chrono.h>
#include <sys/stat.h>

#include "audio_common/report_table.h"
#include "base/files.h"
#include "trackvault/tk_shared/full_db.h"
#include "trackvault/tk_shared/player_state.h"

namespace trackvault::storage::subsystems::database {

using namespace tk_shared;

namespace {

using audio_common::ReportTable;

template <class T>
struct Content {
  std::expected<T, std::string> record;
  bool missing = false;
};

template <class T>
Content<T> read(const std::string& path) {
  const auto text = base::read_file(path);
  if (!text) {
    return {std::unexpected(text.error().message()), text.error() == std::errc::no_such_file_or_directory};
  }
  auto record = json::read<T>(*text);
  if (!record) return {std::unexpected(record.error().message())};
  return {std::move(*record)};
}

std::string modification_time(const std::string& path) {
  struct stat status;
  if (::stat(path.c_str(), &status) != 0) return "Could not parse time data";
  return fmt::format("{:%Y-%m-%d %H:%M}", fmt::gmtime(status.st_mtime));
}

// The name that a stream or tracklist has got from an API client.
struct ClientData {
  std::string name = "Library";
};
constexpr auto describe(json::As<ClientData>) {
  return json::record("ClientData", json::open, json::member("name", &ClientData::name, json::defaulted));
}

// An address may hold a user name and password, too; the records' own credentials mask themselves.
void hide_credentials(Url& url) {
  if (auto hidden = Url::parse(url.text_without_credentials())) url = std::move(*hidden);
}
void hide_credentials(FullDB& db) {
  if (db.default_proxy) hide_credentials(db.default_proxy->url);
  for (auto& [id, shared] : db.streams) {
    Stream& stream = changeable(shared);
    hide_credentials(stream.url);
    if (auto* proxy = std::get_if<Proxy>(&stream.proxy)) hide_credentials(proxy->url);
  }
  for (auto& [id, track] : db.tracks) {
    if (track->remote_source) hide_credentials(std::get<HttpSource>(*changeable(track).remote_source).url);
  }
}

void add_player(std::string& report, const std::string& id, const std::string& path) {
  const auto state = read<PlayerState>(path);
  if (!state.record) {
    report += fmt::format("\nState data unavailable. Error: {}\n\n", state.record.error());
    return;
  }
  report += fmt::format("\nState of {} as of {}\n", id, modification_time(path));
  const auto& current = state.record->current;
  if (!current) {
    report += fmt::format(" The {} is not transmitting audio.\n\n", id);
    return;
  }
  const auto* track = std::get_if<CurrentTrack>(&current->item);
  const std::string_view kind = track ? "TrackId" : "WebRadioId";
  const auto& content = track ? track->row.track_id.uuid : std::get<CurrentStream>(current->item).web_radio_id.uuid;
  report += fmt::format(" The {} is playing a {} (provided it has a zone to play in)\n", id, kind);
  report += fmt::format(" Content with {}: {} is currently playing\n\n", kind, text(content));
}

std::expected<void, std::string> add_tracks(std::string& report, const Tracks& tracks, const std::string& status_path) {
  if (tracks.empty()) {
    report += "There are no tracks in the database\n";
    return {};
  }
  const auto status = read<TrackStates>(status_path).record;
  if (!status) return std::unexpected(status.error());
  const auto availability = [&](const TrackId& id, const Track& track) {
    if (!track.signature) return "false";
    const auto found = status->find(id);
    return found == status->end() ? "Available data missing" : found->second.available ? "true" : "false";
  };

  ReportTable table({"Track id", "Available", "Title", "Artist", "Library", "File name", "Duration"},
                    ReportTable::LastColumn::as_it_is);
  for (const auto& [id, track] : tracks) {
    std::string tags;
    for (const std::string& tag : track->tags.tags()) tags += tag + " ";
    table.add({text(id.uuid), availability(id, *track), track->metadata.title.value_or("No title data available"),
               track->metadata.artist.value_or("No artist data available"), tags, track->filename,
               std::to_string(track->duration)});
  }
  report += fmt::format("Tracks (availability data updated {})\n\n{}", modification_time(status_path), table.text());
  return {};
}

void add_streams(std::string& report, const Streams& streams) {
  if (streams.empty()) {
    report += "There are no web streams in the database.\n";
    return;
  }
  constexpr std::string_view proxies[] = {"No proxy", "Specific proxy", "Default web streaming proxy configuration"};
  ReportTable table({"UUID", "Name", "URL", "Authentication (yes/no)", "Owner", "Proxy"},
                    ReportTable::LastColumn::as_it_is);
  for (const auto& [id, stream] : streams) {
    const auto client = json::read<ClientData>(stream->client_data);
    table.add({text(id.uuid), client ? client->name : "Error reading name", stream->url.text(),
               stream->auth ? "Yes" : "No", stream->owner.value_or(""), std::string(proxies[stream->proxy.index()])});
  }
  report += "Streams\n\n" + table.text();
}

void add_tracklists(std::string& report, const Tracklists& tracklists) {
  const std::map<TracklistId, std::string> reserved = {
      {audio_common::music_tracklist, "Music library"},
      {audio_common::announcements_tracklist, "Announcement library"},
      {audio_common::advertisements_tracklist, "Advertisement library"},
  };
  ReportTable table({"Playlist id", "Name", "Default order"}, ReportTable::LastColumn::as_it_is);
  for (const auto& [id, tracklist] : tracklists) {
    const auto client = json::read<ClientData>(tracklist->client_data);
    const auto reserved_name = reserved.find(id);
    const std::string name = !client ? "Error" : reserved_name != reserved.end() ? reserved_name->second : client->name;
    table.add({text(id), name, tracklist->default_order == TracklistOrder::Linear ? "Linear" : "Shuffle"});
  }
  report += "\nPlaylists\n\n" + table.text();
}

void add_slots(std::string& report, const TriggerActions& actions) {
  ReportTable advertisements({"UUID", "Playlist id", "Number of tracks", "Order"}, ReportTable::LastColumn::as_it_is);
  ReportTable announcements({"UUID", "Number of tracks"}, ReportTable::LastColumn::as_it_is);
  for (const auto& [id, action] : actions) {
    if (const auto* slot = std::get_if<PlayTracklist>(&action->action)) {
      advertisements.add({id, text(slot->id), std::to_string(slot->number_of_tracks)});
    } else {
      announcements.add({id, std::to_string(std::get<InsertRowsParams>(action->action).new_rows.size())});
    }
  }
  report += advertisements.empty() ? "\nThere are no advertisements slots in the database\n"
                                   : "\nAdvertisement slots\n\n" + advertisements.text();
  report += announcements.empty() ? "\nThere are no announcement slots in the database\n"
                                  : "\nAnnouncement slots\n\n" + announcements.text();
}

std::expected<void, std::string> write_content_report(std::string& report, const FullDB& db,
                                                      const std::string& status_path) {
  report += "----- Trackvault database -----\n\n" + json::pretty(db) + "\n";
  report += "----- Trackvault content -----\n\n";
  if (auto added = add_tracks(report, db.tracks, status_path); !added) return added;
  report += "\n";
  add_streams(report, db.streams);
  add_tracklists(report, db.tracklists);
  add_slots(report, db.trigger_actions);
  report += "\n";
  return {};
}

}  // namespace

std::string server_report(const ReportFiles& files) {
  reveal_credentials = false;
  std::string report = "\n----- Trackvault storage settings -----\n\n";
  const auto settings = read<json::Value>(files.settings);
  if (settings.record)
    report += json::pretty(*settings.record) + "\n";
  else if (settings.missing)
    report += "settings.json unavailable, it might be because an audio site has not been created.\n";
  else
    report += fmt::format("Failed to read settings.json. Error: {}\n", settings.record.error());
  report += "\n";

  auto db = read<FullDB>(files.database);
  if (db.missing) return report + "Database unavailable, it might be because an audio site has not been created.\n";
  if (!db.record) return report + fmt::format("Database unavailable. Error: {}\n", db.record.error());

  hide_credentials(*db.record);
  report += "----- Trackvault state -----\n";
  for (const auto& [id, player] : db.record->players) add_player(report, id, files.states + id + "_state.json");
  const auto written = write_content_report(report, *db.record, files.states + "tracks_status.json");
  if (!written) report += fmt::format("Database unavailable. Error: {}\n", written.error());
  return report + "\n";
}

}  // namespace trackvault::storage::subsystems::database
