#include "trackvault/player/http_web_radio_fetch.h"

#include "audio_common/logging.h"
#include "base/text.h"
#include "http/retry.h"
#include "trackvault/player/m3upls.h"
#include "trackvault/player/station_waits.h"

namespace trackvault::player {

using audio_common::Task;
using tk_shared::PlayerErrorClass;
using tk_shared::get_next_reply::Stream;
namespace log = audio_common::log;
namespace streaming_status = tk_shared::streaming_status;

namespace {

constexpr const char* log_target = "tk_player::http_web_radio_fetch";

std::size_t metadata_interval(const http::Headers& headers) {
  const auto value = headers.find("icy-metaint");
  return base::whole_number<std::size_t>(value.value_or("")).value_or(0);
}

bool refuses_login(const http::Download& answer) { return answer.status() == 401 || answer.status() == 403; }

// Why an answer is no stream.
std::optional<PlayerErrorClass> refusal(const http::Download& answer) {
  if (answer.status() >= 400 && answer.status() < 500) return PlayerErrorClass::WebRadioStreamConfigurationFatalError;
  if (answer.status() >= 500) return PlayerErrorClass::WebRadioStreamConnectivityTemporaryIssue;
  if (answer.headers().find("Content-Type") == "audio/aac") {
    log::warn(log_target, "Rejecting to play webstream with unsupported type AAC.");
    return PlayerErrorClass::WebRadioStreamConfigurationFatalError;
  }
  return std::nullopt;
}

Task<std::expected<std::unique_ptr<http::Download>, std::string>> open_stream(http::Client& client,
                                                                              audio_common::Clock& clock,
                                                                              const Stream& stream,
                                                                              Feedback& feedback) {
  feedback.send_streaming_status(streaming_status::ParsingPlaylist{});
  const auto station = co_await m3upls::resolve(client, stream);
  if (!station) co_return std::unexpected(station.error());

  feedback.send_streaming_status(streaming_status::Connecting{});
  http::RetryLadder patience(clock, station_waits::refused_login);
  for (;;) {
    http::Outbound request = m3upls::stream_request(stream, station->url);
    request.headers.set("Icy-MetaData", "1");
    request.stall_limit = station_waits::sound;
    auto answer = co_await client.open(std::move(request));
    if (!answer) co_return std::unexpected(answer.error().text);
    const bool may_be_too_early = station->was_asked && refuses_login(**answer);
    if (!may_be_too_early || !co_await patience.wait()) co_return std::move(*answer);
  }
}

}  // namespace

Task<StationConnection> connect_to_station(http::Client& client, audio_common::Clock& clock, const Stream& stream,
                                           Feedback& feedback) {
  http::RetryLadder backoff(clock, station_waits::failure, http::RetryLadder::AtTheTop::stay);
  for (;;) {
    auto answer = co_await open_stream(client, clock, stream, feedback);
    if (answer) {
      const auto refused = refusal(**answer);
      if (!refused) {
        const std::size_t interval = metadata_interval((*answer)->headers());
        co_return StationConnection{std::move(*answer), interval};
      }
      answer->reset();  // no connection is kept while waiting
      feedback.send_status(tk_shared::player_status::Error{*refused});
    } else {
      log::warn(log_target, "Stream connect or playlist parsing failed. {} Exponential backoff {}s", answer.error(),
                backoff.next().count());
      feedback.send_streaming_status(streaming_status::Error(answer.error()));
      feedback.send_status(tk_shared::player_status::Error{PlayerErrorClass::WebRadioStreamConnectivityTemporaryIssue});
    }
    co_await backoff.wait();
  }
}

}  // namespace trackvault::player
