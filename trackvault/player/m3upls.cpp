#include "trackvault/player/m3upls.h"

#include <algorithm>
#include <fmt/format.h>

#include "audio_common/logging.h"
#include "audio_common/url.h"
#include "base/text.h"
#include "http/message.h"
#include "json/utf8.h"
#include "trackvault/player/station_waits.h"

namespace trackvault::player::m3upls {

using audio_common::Task;
namespace log = audio_common::log;

namespace {

constexpr const char* log_target = "tk_player::m3upls";
constexpr int most_addresses = 10;                   // one leading to the next
constexpr std::size_t longest_playlist = 64 * 1024;  // bytes

enum class Kind { audio, playlist, undetermined, aac };

Kind kind_of_extension(std::string_view url) {
  // The query and fragment belong to the text: "stream.mp3?x=1" has no known extension.
  const std::string extension = base::lower_case(url.substr(url.rfind('.') + 1));
  if (extension == "m3u" || extension == "pls") return Kind::playlist;
  if (extension == "mp3" || extension == "ogg") return Kind::audio;
  return extension == "aac" ? Kind::aac : Kind::undetermined;
}

Kind kind_of_content_type(std::string_view type, Kind otherwise) {
  const auto contains = [&](std::string_view part) { return type.find(part) != std::string_view::npos; };
  if (contains("mpeg")) return contains("url") ? Kind::playlist : Kind::audio;
  if (contains("ogg")) return Kind::audio;
  return contains("pls") ? Kind::playlist : otherwise;
}

http::Outbound probe_request(const Stream& stream, std::string url) {
  http::Outbound request = stream_request(stream, std::move(url));
  request.headers.set("User-Agent", "tk_player/0.1.0");
  request.total_limit = station_waits::playlist;
  return request;
}

std::unexpected<std::string> failure(std::string text) { return std::unexpected(std::move(text)); }

struct Answer {
  Kind kind;
  std::string body;  // the whole playlist; of anything else only what came first
};

Task<std::expected<Answer, std::string>> ask(http::Client& client, const Stream& stream, std::string url, Kind kind) {
  http::Outbound request = probe_request(stream, std::move(url));
  auto answer = co_await client.open(std::move(request));
  if (!answer) co_return failure("error " + answer.error().text);
  http::Download& download = **answer;
  if (download.status() < 200 || download.status() > 299) {
    co_return failure("http status code " + http::status_text(download.status()));
  }
  if (const auto type = download.headers().find("Content-Type")) kind = kind_of_content_type(*type, kind);

  std::string body;
  do {
    const auto chunk = co_await download.read();
    if (!chunk) co_return failure("error " + chunk.error().text);
    if (chunk->empty()) break;
    body += *chunk;
  } while (kind == Kind::playlist && body.size() < longest_playlist);
  if (body.empty()) co_return failure("no body");
  co_return Answer{kind, std::move(body)};
}

}  // namespace

std::vector<std::string> playlist_entries(std::string_view playlist) {
  std::vector<std::string> entries;
  constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";  // Windows' editor writes it
  if (playlist.starts_with(byte_order_mark)) playlist.remove_prefix(byte_order_mark.size());
  while (!playlist.empty()) {
    std::string_view line = base::trimmed(base::take_until('\n', playlist));
    if (line.starts_with("File")) {
      const std::size_t equals = line.find('=');
      if (equals == std::string_view::npos) continue;
      line = base::trimmed(line.substr(equals + 1));
    }
    const auto url = audio_common::Url::parse(json::valid_utf8(line));
    if (url && url->is_http()) entries.push_back(url->text());
  }
  return entries;
}

http::Outbound stream_request(const Stream& stream, std::string url) {
  http::Outbound request;
  request.url = std::move(url);
  request.connect_limit = station_waits::connection;
  if (stream.auth) request.credentials = http::Credentials{stream.auth->user.text, stream.auth->pass.text};
  request.proxy = http::NoProxy{};
  if (!stream.proxy) return request;

  http::Proxy proxy{stream.proxy->url.text(), std::nullopt};
  if (const auto& auth = stream.proxy->auth) proxy.credentials = http::Credentials{auth->user.text, auth->pass.text};
  if (const auto valid = http::check_proxy(proxy); !valid) {
    log::warn(log_target, "Invalid proxy url {}. Trying without proxy.", valid.error());
    return request;
  }
  request.proxy = std::move(proxy);
  return request;
}

Task<std::expected<StationAddress, std::string>> resolve(http::Client& client, const Stream& stream) {
  std::string url = stream.url.url.text();
  for (int depth = 0; depth < most_addresses; ++depth) {
    const Kind kind = kind_of_extension(url);
    if (kind == Kind::aac) co_return failure("Unsupported url!");
    if (kind == Kind::audio) co_return StationAddress{std::move(url), false};

    const auto answer = co_await ask(client, stream, url, kind);
    if (!answer) co_return failure(answer.error());
    if (answer->kind == Kind::undetermined) {
      log::warn(log_target,
                "Failed to determine content type from URL or headers. Forwarding data to player without setting "
                "content type.");
    }
    if (answer->kind != Kind::playlist) co_return StationAddress{std::move(url), true};
    auto entries = playlist_entries(answer->body);
    if (entries.empty()) co_return failure("Empty playlist!");
    url = std::move(entries.front());
  }
  co_return failure("Too much recursion, failing!");
}

}  // namespace trackvault::player::m3upls
