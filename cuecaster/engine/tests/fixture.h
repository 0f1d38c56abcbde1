// A scheduler in virtual time, without a broker: what it would publish there is read from its queue, as short lines.
#pragma once

#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <filesystem>

#include "base/tests/support.h"
#include "cuecaster/engine/dispatcher.h"
#include "cuecaster/engine/ticker.h"
#include "cuecaster/model/tests/fixture.h"

namespace cuecaster::engine {

using model::from_json;
using model::schedules_of;

inline DateTime at(const std::string& minute) { return from_json<DateTime>('"' + minute + ":00\""); }

// Runs the task until it ends.
template <class T>
T run(audio_common::asio::io_context& loop, Task<T> task) {
  std::optional<T> result;
  const auto keep = [&]() -> Task<> { result = co_await std::move(task); };
  audio_common::asio::co_spawn(loop, keep(), audio_common::asio::detached);
  loop.restart();
  while (!result) loop.run_one();
  return std::move(*result);
}

struct Watcher final : http::Outgoing {
  using Outgoing::send;
  bool send(Pieces message) override {
    std::string text;
    for (const Text& piece : message) text += *piece;
    texts.push_back(from_json<json::Value>(text));
    return true;
  }
  std::vector<json::Value> texts;
};

class Scheduler {
 public:
  Scheduler(const std::string& now, const model::SchedulerConf& configuration) {
    const auto events = std::make_shared<postwire::Events>(loop_.get_executor(), 100);
    auto executor = Executor::rebuild_and_catch_up(at(now), configuration, Executor::OverfullDay::LeaveOut);
    if (!executor) throw std::runtime_error(executor.error().message);
    const auto stored =
        std::make_shared<const model::SchedulerConfigFile>(model::SchedulerConfigFile{6, configuration});
    context_.emplace(loop_.get_executor(), directory_ / "config.json", stored, std::move(*executor),
                     *run(postwire::PostWireClient::create(events)), audio_common::system_clock());
    context_->time_source = model::VirtualTime{at(now), 60};
  }

  CuecasterContext& context() { return *context_; }
  const std::string& directory() const { return directory_.path(); }

  // Ticks every minute, that one included: "08:00 music" (what is on at the player), "08:00 gong!" (a trigger),
  // "00:00 midnight", "08:00 source 1".
  std::string until(const std::string& end) {
    std::string lines;
    while (context_->now() < at(end)) {
      tick(*context_);
      lines += sent(text(context_->now().time).substr(0, 5) + " ");
    }
    return lines;
  }
  std::string sent(const std::string& prefix = "") {
    std::string lines;
    while (const auto message = context_->ipc.queue().try_receive()) {
      const std::string line = short_line(message->topic, message->payload);
      if (!line.empty()) lines += (lines.empty() ? "" : ", ") + prefix + line;
    }
    return lines.empty() ? "" : lines + "; ";
  }

  // A JSON-RPC request of client 0: the reply, or the reason of its refusal.
  std::string call(std::string method, std::string path, const std::string& body = "null") {
    auto request =
        request_of(0, {.method = std::move(method), .params = {std::move(path), from_json<json::Value>(body)}});
    if (!request) return request.error().reason;
    return carry_out(std::move(*request));
  }
  template <class T>
  T run(Task<T> task) {
    return engine::run(loop_, std::move(task));
  }
  std::string carry_out(ApiRequest request) {
    const auto result = run(dispatch(*context_, std::move(request)));
    return result ? json::compact(*result) : result.error().reason;
  }

 private:
  static std::string short_line(const std::string& topic, const std::string& payload) {
    if (topic == "midnight") return topic;
    if (topic == "zevaLeds") return "";  // the ongoing state tells it too
    if (topic.ends_with("/trigger")) return *from_json<json::Value>(payload).find("action")->string() + "!";
    std::string line;
    using Activities = json::Members<json::Value>;
    for (const auto& [instance, activities] : from_json<std::map<std::string, Activities>>(payload)) {
      for (const auto& [activity, by] : activities) line += (line.empty() ? "" : "+") + activity;
    }
    return line.empty() ? "silence" : line;
  }

  audio_common::asio::io_context loop_{1};
  const base::TemporaryDirectory directory_;
  std::optional<CuecasterContext> context_;
};

}  // namespace cuecaster::engine
