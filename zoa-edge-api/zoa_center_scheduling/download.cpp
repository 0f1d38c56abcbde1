#include "zoa-edge-api/zoa_center_scheduling/download.h"

#include "audio_common/logging.h"
#include "audio_common/url.h"
#include "http/message.h"
#include "http/retry.h"

namespace zoa_edge_api::zoa_center_scheduling {

namespace {

namespace log = audio_common::log;

constexpr std::string_view log_target = "zoa_center_scheduling::download";
constexpr std::string_view failed = "Failed to download center schedule.";
constexpr std::chrono::seconds longest_silence(30);
constexpr std::size_t largest_document = std::size_t{32} << 20;

// The document's text; empty when another attempt is worth it.
Task<std::optional<Result<std::string>>> attempt(const std::string& address, http::ProxyChoice proxy) {
  const auto url = audio_common::Url::parse(address);
  if (!url) {
    log::warn(log_target, "{} Error: {}", failed, name(url.error()));
    co_return std::nullopt;
  }
  http::Client client(co_await audio_common::asio::this_coro::executor);
  http::Outbound request{.url = url->text(), .proxy = std::move(proxy), .stall_limit = longest_silence};
  const auto answer = co_await client.open(std::move(request));
  if (!answer) {
    log::warn(log_target, "{} Error: {}", failed, answer.error().text);
    co_return std::nullopt;
  }
  if ((*answer)->is_success()) {
    auto body = co_await (*answer)->read_all(largest_document);
    if (!body) co_return fail(Kind::CenterScheduleDownloadError, std::move(body.error().text));
    co_return std::move(*body);
  }
  const unsigned code = (*answer)->status();
  const std::string status = http::status_text(code);
  if (code == 403 || code == 404) {
    log::warn(log_target, "{} Returning status code {}", failed, status);
    co_return fail(Kind::CenterScheduleDownloadError, fmt::format("{} Status: {}", failed, status));
  }
  log::warn(log_target, "{} Status code {}", failed, status);
  co_return std::nullopt;
}

Result<CenterSchedule> read_document(const Result<std::string>& document) {
  if (!document) return std::unexpected(document.error());
  auto schedule = json::read<CenterSchedule>(*document);
  if (!schedule) return fail(Kind::InvalidCenterSchedule, schedule.error().message());
  return std::move(*schedule);
}

}  // namespace

Task<Result<CenterSchedule>> download_center_schedule(Context& context, std::string url) {
  http::RetryLadder ladder(context.clock);
  for (;;) {
    // Each time: a proxy that is mended meanwhile helps the next attempt.
    auto proxy = co_await context.trackvault.default_proxy();
    if (!proxy) co_return std::unexpected(std::move(proxy.error()));
    const auto document = co_await attempt(url, std::move(*proxy));
    if (document) co_return read_document(*document);
    const bool may_try_again = co_await ladder.wait();
    if (!may_try_again) {
      co_return fail(Kind::CenterScheduleDownloadError, fmt::format("{} Max number of retries reached.", failed));
    }
  }
}

}  // namespace zoa_edge_api::zoa_center_scheduling
