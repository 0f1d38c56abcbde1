#include "trackvault/player/live_media_source.h"

#include <algorithm>
#include <cstring>

#include "audio_common/logging.h"

namespace trackvault::player {

using audio_source_decoder::DecoderError;
using enum DecoderError::Kind;

namespace {

constexpr std::size_t smallest_block = 350;       // smaller pieces of the body are gathered
constexpr std::size_t largest_block = 16 * 1024;  // larger ones are cut: a fast station must not fill the memory

// Broken off or ended cleanly, either way the fetching failed: the decoder plays what came before.
LiveItem end_of(const std::expected<std::string, http::ClientError>& last_read) {
  if (!last_read) return std::unexpected(DecoderError{FetchEncodedAudio, last_read.error().text});
  audio_common::log::warn("tk_player::live_pipeline", "Stream ended gracefully when not expected to end.");
  return std::unexpected(DecoderError{FetchEncodedAudio, "stream ended"});
}

}  // namespace

std::expected<std::size_t, DecoderError> LiveMediaSource::read(std::span<std::byte> buffer) {
  while (read_ == block_.size()) {
    auto item = input_->reads_wait ? input_->receive_blocking() : input_->try_receive();
    if (!item) return std::unexpected(DecoderError{DecodeUnderrun, ""});
    if (!*item) return std::unexpected(item->error());
    block_ = std::move(**item);
    read_ = 0;
  }
  const std::size_t count = std::min(buffer.size(), block_.size() - read_);
  std::memcpy(buffer.data(), block_.data() + read_, count);
  read_ += count;
  return count;
}

audio_common::Task<> feed_live_input(std::unique_ptr<http::Download> body, std::shared_ptr<LiveInput> input) {
  std::string pending;
  for (;;) {
    auto chunk = co_await body->read();
    const bool ended = !chunk || chunk->empty();
    const bool small = !ended && chunk->size() < smallest_block;
    if (!pending.empty() && (!small || pending.size() >= smallest_block)) {
      LiveItem block(std::move(pending));
      pending.clear();
      if (!co_await input->send(std::move(block))) co_return;
    }
    if (small) {
      pending.append(*chunk);
      continue;
    }
    if (ended) {
      LiveItem end = end_of(chunk);
      co_await input->send(std::move(end));
      co_return input->close();
    }
    for (std::size_t begin = 0; begin < chunk->size(); begin += largest_block) {
      LiveItem block(chunk->substr(begin, largest_block));
      if (!co_await input->send(std::move(block))) co_return;
    }
  }
}

}  // namespace trackvault::player
