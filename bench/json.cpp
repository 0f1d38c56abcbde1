// The JSON core beside Boost.JSON and nlohmann-json: a content database of 10,000 tracks, read into records (theirs:
// into their own values) and written as compact text.
#include "json/json.h"

#include <benchmark/benchmark.h>
#include <boost/json.hpp>
#include <cstdlib>
#include <malloc.h>
#include <map>
#include <nlohmann/json.hpp>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

namespace bench {

struct TagSelection : std::variant<std::set<std::string>> {
  using variant::variant;
};
constexpr auto describe(json::As<TagSelection>) {
  return json::choice<TagSelection>("TagSelection", json::external, "Specific");
}

struct HttpSource {
  std::string url;
};
constexpr auto describe(json::As<HttpSource>) {
  return json::record("HttpSource", json::open, json::member("url", &HttpSource::url));
}
struct RemoteSource : std::variant<HttpSource> {
  using variant::variant;
};
constexpr auto describe(json::As<RemoteSource>) {
  return json::choice<RemoteSource>("RemoteSource", json::internal("type"), "http");
}

struct Metadata {
  std::optional<std::string> title;
  std::optional<std::string> artist;
  std::optional<std::string> album;
};
constexpr auto describe(json::As<Metadata>) {
  return json::record("Metadata", json::open, json::member("title", &Metadata::title),
                      json::member("artist", &Metadata::artist), json::member("album", &Metadata::album));
}

struct Track {
  std::string filename;
  TagSelection tags;
  std::optional<RemoteSource> remote_source;
  std::optional<std::string> signature;
  std::optional<std::uint64_t> size_bytes;
  Metadata metadata;
  std::uint64_t duration = 0;
  json::Value client_data = json::Object();
  bool broken = false;
};
constexpr auto describe(json::As<Track>) {
  using json::member;
  return json::record(
      "Track", json::closed, member("filename", &Track::filename), member("tags", &Track::tags),
      member("remoteSource", &Track::remote_source, json::omitted), member("signature", &Track::signature),
      member("sizeBytes", &Track::size_bytes), json::flattened(&Track::metadata), member("duration", &Track::duration),
      member("clientData", &Track::client_data, json::defaulted), member("broken", &Track::broken, json::defaulted));
}

struct Row {
  std::string id;
  std::string track_id;
};
constexpr auto describe(json::As<Row>) {
  return json::record("TracklistRow", json::closed, json::member("id", &Row::id),
                      json::member("trackId", &Row::track_id));
}

enum class Order { Linear, Shuffle };
constexpr auto describe(json::As<Order>) { return json::names("TracklistOrder", "Linear", "Shuffle"); }

struct Tracklist {
  TagSelection tags;
  bool library = false;
  json::Value client_data = json::Object();
  std::vector<Row> rows;
  Order default_order = Order::Linear;
};
constexpr auto describe(json::As<Tracklist>) {
  using json::member;
  return json::record("Tracklist", json::closed, member("tags", &Tracklist::tags),
                      member("library", &Tracklist::library), member("clientData", &Tracklist::client_data),
                      member("rows", &Tracklist::rows), member("defaultOrder", &Tracklist::default_order));
}

struct Database {
  std::int64_t version = 6;
  std::unordered_map<std::string, Tracklist> tracklists;
  std::unordered_map<std::string, Track> tracks;
  bool allow_mqtt = false;
};
constexpr auto describe(json::As<Database>) {
  using json::member;
  return json::record("FullDB", json::closed, member("version", &Database::version),
                      member("tracklists", &Database::tracklists), member("tracks", &Database::tracks),
                      member("allowApiCallsOverExternalMqtt", &Database::allow_mqtt));
}

std::string hex(std::mt19937& random, std::size_t digits) {
  std::string s;
  while (s.size() < digits) s += "0123456789abcdef"[random() % 16];
  return s;
}

std::string uuid(std::mt19937& random) {
  std::string s = hex(random, 36);
  for (const std::size_t i : {8, 13, 18, 23}) s[i] = '-';
  return s;
}

std::string words(std::mt19937& random, std::size_t count) {
  static constexpr const char* known[] = {"morning",  "Sommar", "the",  "café", "of",   "Night", "dröm",
                                          "election", "blue",   "over", "Line", "rain", "a",     "Symphony"};
  std::string s;
  while (count-- > 0) s.append(s.empty() ? "" : " ").append(known[random() % std::size(known)]);
  return s;
}

Database make_database() {
  std::mt19937 random(1);
  Database database;
  Tracklist& music = database.tracklists["music"];
  music.tags = std::set<std::string>{"music"};
  music.library = true;
  for (int i = 0; i < 10'000; ++i) {
    Track track;
    track.metadata = {words(random, 1 + random() % 5), words(random, 2), words(random, 1 + random() % 4)};
    track.filename = *track.metadata.artist + " - " + *track.metadata.title + ".mp3";
    track.tags = std::set<std::string>{"music", words(random, 1)};
    if (i % 4 == 0) track.remote_source = HttpSource{"https://content.example.com/tracks/" + hex(random, 16)};
    track.signature = hex(random, 40);
    track.size_bytes = 1'000'000 + random() % 9'000'000;
    track.duration = (60 + random() % 300) * 1'000'000'000ull;
    const std::string id = uuid(random);
    music.rows.push_back({uuid(random), id});
    database.tracks.emplace(id, std::move(track));
  }
  return database;
}

const std::string& text() {
  static const std::string written = json::sorted_compact(make_database());  // as the file has it
  return written;
}

// What is written was read before, as it is in a running service, and as the others' values are.
const Database& database() {
  static const Database read = json::read<Database>(text()).value();
  return read;
}

template <class Work>
void run(benchmark::State& state, Work work) {
  text();
  for (auto _ : state) benchmark::DoNotOptimize(work());
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text().size()));
}

void read_records(benchmark::State& state) {
  run(state, [] { return json::read<Database>(text()); });
}
void read_value(benchmark::State& state) {
  run(state, [] { return json::read<json::Value>(text()); });
}
void read_boost(benchmark::State& state) {
  run(state, [] { return boost::json::parse(text()); });
}
void read_nlohmann(benchmark::State& state) {
  run(state, [] { return nlohmann::json::parse(text()); });
}
BENCHMARK(read_records);
BENCHMARK(read_value);
BENCHMARK(read_boost);
BENCHMARK(read_nlohmann);

void write_records(benchmark::State& state) {
  run(state, [] { return json::compact(database()); });
}
void write_sorted(benchmark::State& state) {
  run(state, [] { return json::sorted_compact(database()); });
}
void write_value(benchmark::State& state) {
  const json::Value value = json::value(database());
  run(state, [&] { return json::compact(value); });
}
void write_boost(benchmark::State& state) {
  const boost::json::value value = boost::json::parse(text());
  run(state, [&] { return boost::json::serialize(value); });
}
void write_nlohmann(benchmark::State& state) {
  const nlohmann::json value = nlohmann::json::parse(text());
  run(state, [&] { return value.dump(); });
}
BENCHMARK(write_records);
BENCHMARK(write_sorted);
BENCHMARK(write_value);
BENCHMARK(write_boost);
BENCHMARK(write_nlohmann);

void make_value(benchmark::State& state) {
  run(state, [] { return json::value(database()); });
}
void records_from_value(benchmark::State& state) {
  const json::Value value = json::value(database());
  run(state, [&] { return json::read<Database>(value); });
}
BENCHMARK(make_value);
BENCHMARK(records_from_value);

}  // namespace bench

int main(int argc, char** argv) {
  // What is freed stays with the process. Else each large text would begin with fresh pages, which cost several times
  // as much as writing it, unless a benchmark before it had happened to free enough.
  ::mallopt(M_MMAP_THRESHOLD, 32 << 20);
  ::mallopt(M_TRIM_THRESHOLD, 1 << 30);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
