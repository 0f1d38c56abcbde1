#include "audio_common/device_events.h"

#include "audio_common/child_process.h"
#include "audio_common/logging.h"

namespace audio_common {

namespace {

constexpr const char* program = "vazuzedod";
constexpr std::string_view timestamp = "Timestamp:";
constexpr std::chrono::seconds longest_pause{64};

// "[DiskStatus = 'OK']"
void read_pair(std::string_view line, DeviceEvent& event) {
  constexpr std::string_view separator = " = '";
  if (line.size() < 3) return;
  line = line.substr(1, line.size() - 3);
  const auto place = line.find(separator);
  if (place == line.npos) return;
  const std::string_view value = line.substr(place + separator.size());
  event.insert_or_assign(std::string(line.substr(0, place)), std::string(value.substr(0, value.find(separator))));
}

}  // namespace

std::optional<DeviceEvent> DeviceEventParser::line(std::string_view line) {
  if (line == device_event_begin) {
    open_.emplace();
  } else if (!open_) {
    return std::nullopt;
  } else if (line == device_event_end) {
    return std::exchange(open_, std::nullopt);
  } else if (line.starts_with('[')) {
    read_pair(line, *open_);
  } else if (line.starts_with(timestamp)) {
    const auto end = line.find_last_not_of(" \t") + 1;
    const auto begin = line.find_last_of(" \t:", end - 1) + 1;
    open_->insert_or_assign("Timestamp", std::string(line.substr(begin, end - begin)));
  }
  return std::nullopt;
}

DeviceEventLines::DeviceEventLines(std::vector<std::string> arguments, std::string_view log_target, Clock& clock)
    : words_(std::move(arguments)), log_target_(log_target), clock_(clock) {
  words_.insert(words_.begin(), program);
}
DeviceEventLines::~DeviceEventLines() = default;

Task<std::optional<std::string>> DeviceEventLines::next() {
  const auto executor = co_await asio::this_coro::executor;
  while (!process_) {
    if (failed_) {
      const auto pause = std::exchange(pause_, std::min(2 * pause_, longest_pause));
      co_await clock_.sleep(pause);
    }
    auto started = ChildProcess::start(executor, words_);
    failed_ = !started;
    if (started)
      process_ = std::move(*started);
    else
      log::warn(log_target_, "could not spawn {}: {}. Next attempt in {} s.", program, started.error().message(),
                pause_.count());
  }
  auto line = co_await process_->next_line();
  if (line == device_event_end) pause_ = std::chrono::seconds(1);
  if (!line) {
    log::warn(log_target_, "{} has ended. Starting it again in {} s.", program, pause_.count());
    process_.reset();
    failed_ = true;
  }
  co_return line;
}

Task<DeviceEvent> DeviceEvents::next() {
  for (;;) {
    const auto line = co_await lines_.next();
    if (!line)
      parser_ = {};
    else if (auto event = parser_.line(*line))
      co_return std::move(*event);
  }
}

}  // namespace audio_common
