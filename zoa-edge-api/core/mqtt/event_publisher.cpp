#include "zoa-edge-api/core/mqtt/event_publisher.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/records/event_envelope.h"

namespace zoa_edge_api {

namespace {

namespace log = audio_common::log;

constexpr std::string_view log_target = "zoa_dezu_api::mqtt";
constexpr std::string_view sequence_row = "common";
constexpr std::size_t most_events = 10'000;
constexpr std::size_t longest_chunk = 100'000;
constexpr std::size_t longest_escaped_chunk = 128'000 - 200;  // the link's limit, less the envelope's other members

std::size_t escaped_size(char c) {
  if (static_cast<unsigned char>(c) < 0x20) return 6;
  return c == '"' || c == '\\' ? 2 : 1;
}

bool continues_a_character(char c) { return (static_cast<unsigned char>(c) & 0xC0) == 0x80; }

std::size_t chunk_size(std::string_view rest) {
  std::size_t size = 0, escaped = 0;
  for (const char c : rest.substr(0, longest_chunk)) {
    escaped += escaped_size(c);
    if (escaped > longest_escaped_chunk) break;
    ++size;
  }
  for (int back = 0; back < 3 && size < rest.size() && continues_a_character(rest[size]); ++back) --size;
  return size;
}

}  // namespace

std::vector<std::string_view> cut_into_chunks(std::string_view payload) {
  std::vector<std::string_view> chunks;
  while (!payload.empty()) {
    chunks.push_back(payload.substr(0, chunk_size(payload)));
    payload.remove_prefix(chunks.back().size());
  }
  return chunks;
}

EventPublisher::EventPublisher(audio_common::asio::any_io_executor executor, const Uuid& site_id,
                               postwire::PostWireClient link, DbManager& db, audio_common::Clock& clock,
                               std::function<void()> on_loss)
    : site_("site/" + text(site_id)),
      link_(std::move(link)),
      db_(db),
      clock_(clock),
      on_loss_(std::move(on_loss)),
      queue_(executor, most_events) {}

void EventPublisher::set_connected(bool connected) {
  is_connected_ = connected;
  if (!connected) return;
  for (const std::string& topic : std::exchange(to_forget_, {})) enqueue({.topic = topic, .retain = true});
}

void EventPublisher::publish(const ActiveState& state) {
  auto topic = fmt::format("{}/event/zoa-dezu/pagingSourceActive/{}", site_, text(state.paging_source));
  enqueue({std::move(topic), state.active ? fmt::format(R"({{"active":{}}})", *state.active) : "", true});
}

void EventPublisher::publish_site_status(Result<std::string> status) {
  if (status) return enqueue({site_ + "/event/zoa-dezu/siteStatus", std::move(*status)});
  enqueue({site_ + "/error/zoa-dezu/siteStatus", basic_error_text(status.error())});
}

void EventPublisher::enqueue(Event event) {
  if (!is_connected_) {
    if (event.payload.empty() && to_forget_.size() < most_events) to_forget_.insert(std::move(event.topic));
    return;
  }
  if (queue_.try_send(std::move(event))) return;
  log::error(log_target, "Failed to publish an event: too many are waiting.");
  on_loss_();
}

Task<> EventPublisher::run() {
  while (auto first = co_await queue_.receive()) {
    // All that wait get their numbers with one write.
    std::vector<Event> events;
    for (auto next = std::move(first); next; next = queue_.try_receive()) events.push_back(std::move(*next));
    const auto numbered = std::ranges::count_if(events, [](const Event& event) { return !event.payload.empty(); });
    auto number = co_await take_sequence_numbers(static_cast<std::uint32_t>(numbered));
    if (!number) {
      log::error(log_target, "Failed to publish {} events: {}", numbered, number.error().text());
      on_loss_();
    }
    for (const Event& event : events) {
      if (event.payload.empty())
        link_.publish(event.topic, "", postwire::Qos::at_least_once, event.retain);
      else if (number)
        send(event, (*number)++);
    }
  }
}

// Gives the first of them.
Task<Result<std::uint32_t>> EventPublisher::take_sequence_numbers(std::uint32_t count) {
  if (count == 0) co_return 0;
  const auto row = db_.reader().mqtt_blob(sequence_row);
  if (!row) co_return passed_on(row);
  const auto last = json::read<MqttCommonDbData>(*row);
  if (!last) co_return internal_error("{}", last.error().message());
  DbWriteList writes;
  writes.put_mqtt_blob(sequence_row, json::compact(MqttCommonDbData{last->sequence_number + count}));
  const auto stored = co_await db_.schedule(std::move(writes));
  if (!stored) co_return passed_on(stored);
  co_return last->sequence_number + 1;
}

void EventPublisher::send(const Event& event, std::uint32_t sequence_number) {
  const auto chunks = cut_into_chunks(event.payload);
  const auto now = std::chrono::duration_cast<std::chrono::milliseconds>(clock_.wall().time_since_epoch());
  EventEnvelope envelope{.time_stamp = static_cast<std::uint64_t>(now.count()),
                         .number_of_chunks = chunks.size(),
                         .sequence_number = sequence_number};
  for (const std::string_view chunk : chunks) {
    envelope.payload = chunk;
    link_.publish(event.topic, json::compact(envelope), postwire::Qos::at_least_once, event.retain);
    ++envelope.chunk_number;
  }
}

}  // namespace zoa_edge_api
