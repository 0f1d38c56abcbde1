// The content store's database at the size that it must carry: 10,000 tracks and 100 tracklists. What a change
// costs the loop thread, what writing and reading the file cost, beside its bytes alone and a peer's parser, and the
// memory per track.
//
// `content_bench FILE` works on that file, and makes it where it is missing: running_store.py starts the service on it.
// Mind that a loop here reads into memory that it has used before; a new process has to get every page first.
#include <benchmark/benchmark.h>
#include <boost/asio/io_context.hpp>
#include <fcntl.h>
#include <filesystem>
#include <fmt/format.h>
#include <malloc.h>
#include <nlohmann/json.hpp>

#include "base/file_descriptor.h"
#include "base/files.h"
#include "trackvault/storage/subsystems/database/filedb.h"

namespace {

using namespace trackvault::storage::subsystems::database;
using audio_common::music_tracklist;
using audio_common::random_uuid;

constexpr int track_count = 10'000;
constexpr int tracklist_count = 100;
constexpr int rows_per_tracklist = 300;

Track new_track(int number) {
  return {.filename = fmt::format("{:05} - A title of usual length.mp3", number),
          .tags = {"music"},
          .signature = fmt::format("{:08x}{:032x}", number * 0x9E3779B1u, number),  // spread as digests are
          .size_bytes = 5'000'000 + number,
          .metadata = {"A title of usual length", "An artist", "Some album"},
          .duration = 180'000'000'000};
}

std::size_t heap_in_use() {
  const auto info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

Database make_database(benchmark::State* state = nullptr) {
  const std::size_t before = heap_in_use();
  Database database;
  std::vector<TrackId> ids;
  for (int i = 0; i < track_count; ++i) ids.push_back(database.add_track({}, new_track(i)).id);
  if (state) state->counters["bytes_per_track"] = double(heap_in_use() - before) / track_count;
  for (int i = 0; i < tracklist_count; ++i) {
    Tracklist tracklist{.tags = {"music"}};
    for (int row = 0; row < rows_per_tracklist; ++row) {
      tracklist.rows.push_back({{random_uuid()}, ids[(i * rows_per_tracklist + row) % track_count]});
    }
    (void)database.create_tracklist({random_uuid()}, std::move(tracklist), Rows::from_api);
  }
  if (state) state->counters["heap_MB"] = double(heap_in_use() - before) / 1e6;
  return database;
}

std::string db_file;

void fill(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(make_database(&state));
}
BENCHMARK(fill)->Unit(benchmark::kMillisecond)->Iterations(1);

void upload_one_track(benchmark::State& state) {
  Database database = make_database();
  int number = track_count;
  for (auto _ : state) benchmark::DoNotOptimize(database.add_track({}, new_track(number++)));
}
BENCHMARK(upload_one_track)->Unit(benchmark::kMicrosecond)->Iterations(1000);

void insert_one_row(benchmark::State& state) {
  Database database = make_database();
  const TrackId track = database.tracks().begin()->first;
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        database.row_editor(music_tracklist)->apply(InsertRowsParams{{{{random_uuid()}, track}}, First()}));
  }
}
BENCHMARK(insert_one_row)->Unit(benchmark::kMicrosecond)->Iterations(1000);

// The largest change there is: every track loses its last tag.
void delete_music_library(benchmark::State& state) {
  Database database = make_database();
  for (auto _ : state) benchmark::DoNotOptimize(database.delete_tracklist(music_tracklist));
}
BENCHMARK(delete_music_library)->Unit(benchmark::kMillisecond)->Iterations(1);

void snapshot(benchmark::State& state) {
  const Database database = make_database();
  for (auto _ : state) benchmark::DoNotOptimize(FullDB(database.content()));
}
BENCHMARK(snapshot)->Unit(benchmark::kMicrosecond);

void write_file(benchmark::State& state) {
  const Database database = make_database();
  for (auto _ : state) {
    const std::string text = json::sorted_compact(database.content());
    if (!base::replace_file(db_file, text)) state.SkipWithError("not written");
    state.counters["file_MB"] = double(text.size()) / 1e6;
  }
}
BENCHMARK(write_file)->Unit(benchmark::kMillisecond);

void write_text_only(benchmark::State& state) {
  const Database database = make_database();
  for (auto _ : state) benchmark::DoNotOptimize(json::sorted_compact(database.content()));
}
BENCHMARK(write_text_only)->Unit(benchmark::kMillisecond);

// The least that a start has to do: no index is built, no stored file looked at, nobody talked to.
void read_file_into_records(benchmark::State& state) {
  for (auto _ : state) {
    std::optional<LoadedDB> loaded = load(db_file);
    state.PauseTiming();
    if (!loaded->is_on_disk) state.SkipWithError("not read");
    loaded.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(read_file_into_records)->Unit(benchmark::kMillisecond);

void read_bytes_only(benchmark::State& state) {
  const std::size_t size = std::filesystem::file_size(db_file);
  for (auto _ : state) {
    const base::FileDescriptor file(::open(db_file.c_str(), O_RDONLY));
    const auto bytes = std::make_unique_for_overwrite<char[]>(size);
    if (::read(file.get(), bytes.get(), size) != ssize_t(size)) state.SkipWithError("not read");
  }
}
BENCHMARK(read_bytes_only)->Unit(benchmark::kMillisecond);

void peer_parses_the_file(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(*base::read_file(db_file)));
}
BENCHMARK(peer_parses_the_file)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  std::string own_folder = "/tmp/content_bench_XXXXXX";
  if (!::mkdtemp(own_folder.data())) return 1;
  db_file = argc > 1 ? argv[1] : own_folder + "/db.json";
  if (!std::filesystem::exists(db_file)) {
    if (!base::replace_file(db_file, json::sorted_compact(make_database().content()))) return 1;
  }
  benchmark::RunSpecifiedBenchmarks();
  std::filesystem::remove_all(own_folder);
}
