#include "trackvault/player/feedback.h"

#include <boost/asio/dispatch.hpp>

namespace trackvault::player {

using tk_shared::TKPlayerEvent;

void Feedback::send(TKPlayerEvent event) {
  {
    std::lock_guard lock(mutex_);
    events_.push_back(std::move(event));
  }
  audio_common::asio::dispatch(executor_, [self = shared_from_this()] { self->forward(); });
}

void Feedback::send_metadata(tk_shared::Metadata metadata) {
  tk_shared::split_artist_from_title(metadata);
  send(std::move(metadata));
}

audio_source_decoder::AudioSourceDecoder::MetadataCallback Feedback::metadata_callback() {
  return [self = shared_from_this()](const audio_source_decoder::Tags& tags) {
    self->send_metadata({tags.title, tags.artist, tags.album});
  };
}

void Feedback::forward() {
  std::deque<TKPlayerEvent> events;
  {
    std::lock_guard lock(mutex_);
    events.swap(events_);
  }
  for (TKPlayerEvent& event : events) {
    static_cast<void>(link_->notify(tk_shared::PlayerToManagerRequest(std::move(event))));
  }
}

}  // namespace trackvault::player
