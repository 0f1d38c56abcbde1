#include "trackvault/storage/center_content_download.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <ranges>

#include "audio_common/logging.h"
#include "base/file_descriptor.h"
#include "base/files.h"
#include "http/client.h"
#include "http/retry.h"
#include "trackvault/storage/storage_root.h"
#include "trackvault/storage/track_info.h"

namespace trackvault::storage {

namespace fs = std::filesystem;
namespace log = audio_common::log;
using audio_common::blocking;
using http::RetryLadder;
using namespace std::chrono_literals;

namespace {

constexpr std::string_view log_target = "trackvault::center_content_download";
constexpr std::size_t tracks_per_request = 100;

struct GetTrackUrls {
  std::vector<TrackId> track_ids;
};
constexpr auto describe(json::As<GetTrackUrls>) {
  return json::record("GetTrackUrls", json::open, json::member("trackIds", &GetTrackUrls::track_ids));
}
struct CenterMethod : std::variant<GetTrackUrls> {
  using variant::variant;
};
constexpr auto describe(json::As<CenterMethod>) {
  return json::choice<CenterMethod>("CenterMethod", json::external, "GetTrackUrls");
}

struct TrackUrl {
  std::string url;
};
constexpr auto describe(json::As<TrackUrl>) {
  return json::record("TrackUrl", json::open, json::member("url", &TrackUrl::url));
}
struct GetTrackUrlsReturn {
  std::map<TrackId, TrackUrl> tracks;
};
constexpr auto describe(json::As<GetTrackUrlsReturn>) {
  return json::record("GetTrackUrlsReturn", json::open, json::member("tracks", &GetTrackUrlsReturn::tracks));
}

struct DownloadError {
  enum class Kind : std::uint8_t {
    forbidden,  // the address has run out: the center gives a new one
    not_found,
    retryable,
    fatal,
  } kind;
  std::string text;
};
using Kind = DownloadError::Kind;

// The decoder takes it as a hint.
std::string file_extension(const std::string& filename) {
  const std::string extension = fs::path(filename).extension().string();
  const auto is_plain = [](unsigned char c) { return std::isalnum(c) && c < 0x80; };
  const bool is_usable =
      !extension.empty() && extension.size() <= 16 && std::ranges::all_of(extension.substr(1), is_plain);
  return is_usable ? extension.substr(1) : "";
}

std::expected<void, std::error_code> append(int file, const std::string& folder, const std::string& database,
                                            std::string_view bytes) {
  const auto free = free_space(folder, database);
  if (!free) return std::unexpected(free.error());
  if (*free < bytes.size()) return std::unexpected(std::make_error_code(std::errc::no_space_on_device));
  return base::write_all(file, bytes);
}

Task<std::expected<std::string, DownloadError>> download_file(http::Client& client, const http::Outbound& request,
                                                              const std::string& folder, const std::string& extension,
                                                              const std::string& database) {
  const auto download = co_await client.open(request);
  if (!download) {
    co_return std::unexpected(DownloadError{Kind::retryable, "Failed sending HTTP request: " + download.error().text});
  }
  const unsigned status = (*download)->status();
  if (status == 403) co_return std::unexpected(DownloadError{Kind::forbidden, ""});
  if (status == 404) co_return std::unexpected(DownloadError{Kind::not_found, "File not found"});
  if (!(*download)->is_success()) {
    const auto text = co_await (*download)->read();
    co_return std::unexpected(DownloadError{
        Kind::retryable, fmt::format("{}, Status: {}", text ? text->substr(0, 1000) : "Unknown error", status)});
  }

  const std::string path = fmt::format("{}/{}.{}", folder, text(audio_common::random_uuid()), extension);
  const base::FileDescriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  if (!file) {
    const std::error_code error(errno, std::generic_category());
    co_return std::unexpected(DownloadError{Kind::fatal, "Failed to create file: " + error.message()});
  }
  for (;;) {
    const auto chunk = co_await (*download)->read();
    if (chunk && chunk->empty()) co_return path;
    std::optional<DownloadError> failure;
    if (!chunk) {
      failure = {Kind::retryable, "Error reading chunks: " + chunk.error().text};
    } else {
      const auto written = co_await blocking([&] { return append(file.get(), folder, database, *chunk); });
      if (!written) failure = {Kind::fatal, "Failed to write to file: " + written.error().message()};
    }
    if (!failure) continue;
    std::error_code ignored;
    fs::remove(path, ignored);  // each attempt begins anew, and they would add up
    co_return std::unexpected(std::move(*failure));
  }
}

Result<http::ProxyChoice> choose_proxy(const std::optional<Proxy>& configured) {
  if (!configured) return http::NoProxy();
  http::Proxy proxy{.url = configured->url.text()};
  if (configured->auth) proxy.credentials = http::Credentials{configured->auth->user.text, configured->auth->pass.text};
  const auto usable = http::check_proxy(proxy);
  if (!usable) return log_and_fail("Failed to create proxy: " + usable.error());
  return proxy;
}

class TrackDownloads {
 public:
  TrackDownloads(const audio_common::asio::any_io_executor& executor, StoreAccess& store,
                 std::map<TrackId, Track>& outstanding, const std::string& folder, audio_common::Clock& clock)
      : client_(executor), store_(store), outstanding_(outstanding), folder_(folder), clock_(clock) {}

  std::vector<DownloadedTrack> downloaded;

  Task<Result<void>> run() {
    auto proxy = choose_proxy(store_.db().database.default_proxy());
    if (!proxy) co_return std::unexpected(proxy.error());
    request_.proxy = std::move(*proxy);
    request_.stall_limit = 30s;

    // Rounds that bring nothing: addresses that the center leaves out, or that their server refuses.
    RetryLadder idle_rounds(clock_);
    while (!outstanding_.empty()) {
      const auto addresses = co_await ask_for_addresses();
      if (!addresses) co_return std::unexpected(addresses.error());

      const std::size_t before = outstanding_.size();
      const auto fetched = co_await fetch(*addresses);
      if (!fetched) co_return fetched;
      if (outstanding_.size() < before) {
        idle_rounds.reset();
        continue;
      }
      if (!co_await idle_rounds.wait()) {
        co_return log_and_fail("Failed to retrieve track URLs. Maximum number of retries reached.");
      }
    }
    co_return Result<void>();
  }

 private:
  Task<Result<GetTrackUrlsReturn>> ask_for_addresses() {
    GetTrackUrls question;
    for (const TrackId& id : outstanding_ | std::views::keys | std::views::take(tracks_per_request)) {
      question.track_ids.push_back(id);
    }
    const CenterMethod method = std::move(question);
    RetryLadder ladder(clock_);
    for (;;) {
      auto* center = store_.center_rpc_client();
      if (!center) co_return log_and_fail("Center RPC client has not been created yet.");
      auto addresses = co_await center->call<GetTrackUrlsReturn>(method);
      if (addresses) co_return std::move(*addresses);
      log::warn(log_target, "Failed to retrieve track URLs: {}", addresses.error());
      if (!co_await ladder.wait()) {
        co_return log_and_fail("Failed to retrieve track URLs. Maximum number of retries reached.");
      }
    }
  }

  // One file after the other, until an address is refused.
  Task<Result<void>> fetch(const GetTrackUrlsReturn& addresses) {
    for (const auto& [id, address] : addresses.tracks) {
      const auto track = outstanding_.find(id);
      if (track == outstanding_.end()) {
        co_return log_and_fail("Received track from center that was not requested.");
      }
      const auto url = audio_common::Url::parse(address.url);
      if (!url) co_return log_and_fail(fmt::format("Invalid track url: {}", name(url.error())));
      request_.url = url->text();

      auto path = co_await fetch_file(file_extension(track->second.filename));
      if (!path && path.error().kind == Kind::forbidden) co_return Result<void>();
      if (!path) co_return log_and_fail(path.error().text);
      downloaded.push_back({std::move(*path), id, std::move(track->second)});
      outstanding_.erase(track);
    }
    co_return Result<void>();
  }

  Task<std::expected<std::string, DownloadError>> fetch_file(std::string extension) {
    RetryLadder ladder(clock_);
    for (;;) {
      auto path = co_await download_file(client_, request_, folder_, extension, store_.db().file_path());
      if (path || path.error().kind != Kind::retryable) co_return path;
      log::warn(log_target, "Failed to download track. Retrying. Error: {}", path.error().text);
      if (!co_await ladder.wait()) {
        co_return std::unexpected(
            DownloadError{Kind::fatal, "Failed to download track. Max number of retries reached."});
      }
    }
  }

  http::Client client_;
  StoreAccess& store_;
  std::map<TrackId, Track>& outstanding_;
  const std::string& folder_;
  audio_common::Clock& clock_;
  http::Outbound request_;
};

// What the file itself says holds; only its title, artist and album are the center's where that names them.
std::error_code complete(DownloadedTrack& downloaded, const std::string& tag) {
  auto file = read_track_info(downloaded.path, tag);
  if (!file) return file.error();
  Track& track = downloaded.track;
  track.remote_source.reset();
  track.signature = std::move(file->signature);
  track.size_bytes = file->size_bytes;
  track.duration = file->duration;
  for (const auto text : {&Metadata::title, &Metadata::artist, &Metadata::album}) {
    if (!(track.metadata.*text)) track.metadata.*text = std::move(file->metadata.*text);
  }
  return {};
}

}  // namespace

std::unexpected<ApiError> log_and_fail(std::string_view message) {
  log::warn(log_target, "{}", message);
  return std::unexpected(center_content_download_error(message));
}

Result<std::string> check_center_content(const CenterContent& content) {
  const auto invalid = [](std::string_view message) { return std::unexpected(invalid_center_content_error(message)); };
  const auto library = std::ranges::find_if(content.tracklists, [](const auto& entry) { return entry.second.library; });
  if (library == content.tracklists.end()) return invalid("No library was found.");
  const std::string tag = text(library->first);

  for (const auto& [id, track] : content.tracks) {
    if (!track.tags.contains(tag)) return invalid(fmt::format("All tracks must have the library tag {}.", tag));
  }
  int libraries = 0;
  for (const auto& [list_id, tracklist] : content.tracklists) {
    const std::string id = text(list_id);
    const auto& tags = tracklist.tags.tags();
    if (!tracklist.library && !tags.contains(tag)) {
      return invalid(fmt::format("Tracklist {} does not have the library tag {}.", id, tag));
    }
    if (tracklist.library) {
      ++libraries;
      constexpr std::string_view rule = "Must be its own id as single tag or be untagged.";
      if (tags.size() > 1) return invalid(fmt::format("Too many tags on library {}. {}", id, rule));
      if (tags.size() == 1 && !tags.contains(tag)) return invalid(fmt::format("Illegal on library {}. {}", id, rule));
      std::set<TrackId> named;
      for (const TracklistRow& row : tracklist.rows) named.insert(row.track_id);
      if (named.size() != content.tracks.size()) {
        return invalid(fmt::format("The library contains {} tracks but should contain {} tracks.", named.size(),
                                   content.tracks.size()));
      }
    }
    for (const TracklistRow& row : tracklist.rows) {
      if (content.tracks.contains(row.track_id)) continue;
      return invalid(
          fmt::format("Tracklist row in tracklist {} contains track {} which does not belong to the center "
                      "content.",
                      id, text(row.track_id.uuid)));
    }
  }
  if (libraries != 1) return invalid(fmt::format("There must be exactly one library. {} found.", libraries));
  return tag;
}

Task<Result<std::vector<DownloadedTrack>>> download_tracks(StoreAccess& store, std::map<TrackId, Track> tracks,
                                                           std::string tag, std::string folder,
                                                           audio_common::Clock& clock) {
  const auto executor = co_await audio_common::asio::this_coro::executor;
  TrackDownloads downloads(executor, store, tracks, folder, clock);
  const auto done = co_await downloads.run();
  if (!done) co_return std::unexpected(done.error());

  const auto error = co_await blocking([&] {
    for (DownloadedTrack& track : downloads.downloaded) {
      if (const auto error = complete(track, tag)) return error;
    }
    return std::error_code();
  });
  if (error) {
    co_return log_and_fail("Failed to join index task: " + error.message());
  }
  co_return std::move(downloads.downloaded);
}

}  // namespace trackvault::storage
