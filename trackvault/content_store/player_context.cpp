#include "trackvault/content_store/player_context.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <random>

#include "audio_common/logging.h"

namespace trackvault::content_store {

namespace log = audio_common::log;

namespace {

constexpr std::string_view log_target = "trackvault::trackvault::player::player_controller";

std::deque<std::uint32_t> random_order(std::size_t size) {
  static thread_local std::mt19937_64 generator{std::random_device()()};
  std::deque<std::uint32_t> order(size);
  std::iota(order.begin(), order.end(), 0u);
  std::ranges::shuffle(order, generator);
  return order;
}

}  // namespace

bool ItemSearch::take(const TrackId& id) {
  const auto track = database.track(id);
  if (!track || track->broken) return false;
  if (!track->signature) {
    warn(fmt::format("Failed to get signature for track {}.", text(id.uuid)));
    return false;
  }
  auto file = storage_.existing_track_file_path(*track->signature);
  if (!file) {
    warn(fmt::format("Failed to get path from signature {} for track {}. Error: {}", *track->signature, text(id.uuid),
                     *json::value(file.error()).string()));
    return false;
  }
  path = std::move(*file);
  return true;
}

void ItemSearch::warn(const std::string& text) {
  if (!std::exchange(warned_, true)) log::warn(log_target, "{}", text);
}

bool QueueContext::append(const TrackId& track, std::optional<SchedulingReason> reason) {
  queue_.push_back({track, std::move(reason)});
  if (queue_.size() <= capacity) return true;
  queue_.pop_front();
  return false;
}

std::optional<NextItem> QueueContext::next_item(ItemSearch& search) {
  while (!queue_.empty()) {
    const QueueItem item = std::move(queue_.front());
    queue_.pop_front();
    if (!search.take(item.track_id)) continue;
    last_track_id_ = item.track_id;
    return NextItem{item.reason, TracklistRow{.track_id = item.track_id}};
  }
  return std::nullopt;
}

bool QueueContext::follow(const Content& content) {
  std::erase_if(queue_, [&](const QueueItem& item) { return !content.database.track(item.track_id); });
  return !last_track_id_ || content.database.track(*last_track_id_);
}

std::optional<NextItem> TracklistContext::next_item(ItemSearch& search) {
  ++search.tracklists;
  const auto tracklist = search.database.tracklist(tracklist_id_);
  if (!tracklist || tracklist->rows.empty()) return std::nullopt;
  search.rows += tracklist->rows.size();

  const bool shuffled = tracklist->default_order == TracklistOrder::Shuffle;
  if (!shuffled) shuffled_indices_.clear();
  const TracklistRow* row = shuffled ? next_shuffled(tracklist->rows, search) : next_linear(tracklist->rows, search);
  if (!row) return std::nullopt;
  last_row_ = row->id;
  return NextItem{reason_, *row};
}

const TracklistRow* TracklistContext::next_linear(const std::vector<TracklistRow>& rows, ItemSearch& search) const {
  auto start = last_row_ ? std::ranges::find(rows, *last_row_, &TracklistRow::id) : rows.end();
  if (start != rows.end()) ++start;
  const auto offset = static_cast<std::size_t>(start - rows.begin());
  for (std::size_t i = 0; i < rows.size(); ++i) {
    const TracklistRow& row = rows[(offset + i) % rows.size()];
    if (search.take(row.track_id)) return &row;
  }
  return nullptr;
}

const TracklistRow* TracklistContext::next_shuffled(const std::vector<TracklistRow>& rows, ItemSearch& search) {
  if (size_at_shuffle_ != rows.size()) shuffled_indices_.clear();
  std::vector<bool> tried(rows.size());
  for (std::size_t left = rows.size(); left > 0;) {
    if (shuffled_indices_.empty()) {
      shuffled_indices_ = random_order(rows.size());
      size_at_shuffle_ = rows.size();
    }
    const std::uint32_t index = shuffled_indices_.front();
    shuffled_indices_.pop_front();
    if (tried[index]) continue;
    tried[index] = true;
    --left;
    if (search.take(rows[index].track_id)) return &rows[index];
  }
  return nullptr;
}

bool TracklistContext::follow(const Content& content) const {
  if (!last_row_) return true;
  const auto tracklist = content.database.tracklist(tracklist_id_);
  return tracklist && std::ranges::find(tracklist->rows, *last_row_, &TracklistRow::id) != tracklist->rows.end();
}

void TriggerActionContext::add_tracks(std::uint32_t count) {
  const std::uint32_t room = std::numeric_limits<std::uint32_t>::max() - tracks_left_to_play_;
  tracks_left_to_play_ += std::min(count, room);
}

std::optional<NextItem> TriggerActionContext::next_item(ItemSearch& search) {
  if (tracks_left_to_play_ == 0) return std::nullopt;
  --tracks_left_to_play_;
  if (!tracklist_context_) follow({search.database, {}});
  if (!tracklist_context_) return std::nullopt;
  auto item = tracklist_context_->next_item(search);
  if (!item) tracks_left_to_play_ = 0;
  return item;
}

bool TriggerActionContext::follow(const Content& content) {
  const auto action = content.database.trigger_action(text(trigger_id_));
  const auto* slot = action ? std::get_if<PlayTracklist>(&action->action) : nullptr;
  if (!slot) {
    log::warn(log_target, "Trigger action was not found or the wrong type.");
    tracklist_context_.reset();
    return false;
  }
  if (tracklist_context_ && tracklist_context_->id() == slot->id.uuid) return tracklist_context_->follow(content);
  if (content.database.tracklist(slot->id)) tracklist_context_.emplace(slot->id, reason_);
  return false;
}

std::optional<NextItem> WebRadioContext::next_item(const ItemSearch& search) const {
  if (search.database.stream(web_radio_id_)) return NextItem{reason_, web_radio_id_};
  log::warn(log_target, "No stream found in DB for webradioId: {}", text(web_radio_id_.uuid));
  return std::nullopt;
}

bool WebRadioContext::follow(const Content& content) const {
  return std::ranges::find(content.changed_streams, web_radio_id_) == content.changed_streams.end();
}

Uuid PlayerContext::id() const {
  return std::visit([](const auto& context) { return context.id(); }, *this);
}

std::optional<NextItem> PlayerContext::next_item(ItemSearch& search) {
  return std::visit([&](auto& context) { return context.next_item(search); }, *this);
}

bool PlayerContext::follow(const Content& content) {
  return std::visit([&](auto& context) { return context.follow(content); }, *this);
}

}  // namespace trackvault::content_store
