#include "trackvault/player/audio_source_decoder/container.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <utility>

#include "trackvault/player/audio_source_decoder/audio_source_decoder.h"
#include "trackvault/player/audio_source_decoder/codec.h"
#include "trackvault/player/audio_source_decoder/decoding_library.h"
#include "trackvault/player/audio_source_decoder/library_functions.h"
#include "trackvault/player/audio_source_decoder/probe.h"

namespace trackvault::player::audio_source_decoder {

namespace {

using enum DecoderError::Kind;

constexpr int most_analysed_bytes = 64 * 1024;  // for a length that no header states
constexpr int io_buffer_file = 32 * 1024;
constexpr int io_buffer_live = 2048;

// The library joins the values of a tag that occurs more than once by ";", but the last one counts. It
// stands in the file's beginning as "KEY=value" behind its length; a ";" of the value's own doesn't.
std::string_view last_value(std::string_view joined, std::string_view key, std::string_view beginning) {
  std::string_view last = joined;
  for (std::size_t at = beginning.find('='); at != std::string_view::npos; at = beginning.find('=', at + 1)) {
    if (at < key.size() + 4 || library().av_strncasecmp(&beginning[at - key.size()], key.data(), key.size()) != 0)
      continue;
    std::uint32_t length = 0;
    std::memcpy(&length, &beginning[at - key.size() - 4], sizeof length);
    if (length <= key.size() || length - key.size() > beginning.size() - at) continue;
    const std::string_view value = beginning.substr(at + 1, length - key.size() - 1);
    const std::size_t before = joined.size() - value.size() - 1;  // where its ";" would be
    if (value.size() < joined.size() && joined[before] == ';' && joined.ends_with(value)) last = value;
  }
  return last;
}

std::optional<std::string> tag(const AVFormatContext& format, const AVStream& stream, const char* key,
                               std::string_view beginning) {
  // Ogg keeps the tags with its stream, the others with the file, where the title of a stream is only its own name.
  std::array places{format.metadata, stream.metadata};
  if (format.iformat->name == std::string_view("ogg")) std::ranges::reverse(places);
  for (const AVDictionary* tags : places) {
    const AVDictionaryEntry* entry = library().av_dict_get(tags, key, nullptr, 0);
    if (entry) return shown_text(last_value(entry->value, key, beginning));
  }
  return std::nullopt;
}

// The formats leave a FLAC track's header to its codec.
void describe_flac(AVCodecParameters& track) {
  constexpr int stream_info_length = 34;
  if (track.extradata_size < stream_info_length) return;
  const std::uint8_t* info = track.extradata;
  track.sample_rate = info[10] << 12 | info[11] << 4 | info[12] >> 4;
  const int channels = (info[12] >> 1 & 7) + 1;
  if (track.ch_layout.nb_channels != channels) library().av_channel_layout_default(&track.ch_layout, channels);
}

// By how much the song's header wants Opus louder, in 1/256 dB.
std::int16_t opus_gain(const AVCodecParameters& track) {
  constexpr std::size_t place = 16;
  const std::string_view header(reinterpret_cast<const char*>(track.extradata), track.extradata_size);
  std::int16_t gain = 0;
  if (header.starts_with("OpusHead") && header.size() >= place + sizeof gain) {
    std::memcpy(&gain, &header[place], sizeof gain);
  }
  return gain;
}

AVStream* default_track(const AVFormatContext& format) {
  AVStream* first = nullptr;
  for (AVStream* stream : std::span(format.streams, format.nb_streams)) {
    if (stream->codecpar->codec_type != AVMEDIA_TYPE_AUDIO) continue;
    if (stream->disposition & AV_DISPOSITION_DEFAULT) return stream;
    if (!first) first = stream;
  }
  return first;
}

}  // namespace

DecoderError from_decoding_error(int code) {
  std::array<char, AV_ERROR_MAX_STRING_SIZE> text{};
  library().av_strerror(code, text.data(), text.size());
  switch (code) {
    case AVERROR(EPIPE):
      return {DecodeUnderrun, ""};
    case AVERROR_EOF:
    case AVERROR_INVALIDDATA:
      return {ProbableDataCorruption, text.data()};
    case AVERROR(ENOMEM):
      return {RefusedPotentiallyMalicious, text.data()};
    default:
      return {Unsupported, text.data()};
  }
}

std::expected<std::unique_ptr<Container>, DecoderError> Container::open(std::unique_ptr<MediaSource> source,
                                                                        std::string_view extension) {
  if (const auto loaded = load_decoding_library(); !loaded) {
    return std::unexpected(DecoderError{FetchEncodedAudio, loaded.error()});  // no fault of the source
  }
  auto plain = PlainSource::open(std::move(source), extension);
  if (!plain) return std::unexpected(plain.error());
  std::unique_ptr<Container> container(new Container(std::move(*plain)));
  if (const auto opened = container->open_format(); !opened) return std::unexpected(opened.error());
  const auto selected = container->select_track();
  if (!selected) return std::unexpected(container->cause_of(selected.error()));
  return container;
}

Container::~Container() {
  library().avformat_close_input(&format_);
  if (io_) library().av_freep(&io_->buffer);
  library().avio_context_free(&io_);
}

std::expected<void, DecoderError> Container::open_format() {
  const AVInputFormat* input = library().av_find_input_format(source_->format());
  if (!input) return std::unexpected(DecoderError{Unsupported, "no suitable format reader found"});
  const bool seekable = source_->length().has_value();
  const int buffer_size = seekable ? io_buffer_file : io_buffer_live;
  auto* buffer = static_cast<std::uint8_t*>(library().av_malloc(buffer_size));
  io_ = library().avio_alloc_context(buffer, buffer_size, 0, this, read_callback, nullptr,
                                     seekable ? seek_callback : nullptr);
  format_ = library().avformat_alloc_context();
  if (!io_ || !format_) throw std::bad_alloc();
  io_->seekable = seekable ? AVIO_SEEKABLE_NORMAL : 0;
  format_->pb = io_;
  format_->flags |= AVFMT_FLAG_CUSTOM_IO;
  format_->probesize = most_analysed_bytes;

  const int result = library().avformat_open_input(&format_, "", input, nullptr);
  if (result < 0) return std::unexpected(failure(result));
  return {};
}

// MPEG audio has no header but those of its frames.
std::expected<void, DecoderError> Container::describe_mpeg(AVCodecParameters& track) {
  auto packet = next_packet();
  if (!packet) return std::unexpected(packet.error());
  const auto header = *packet ? read_mpeg_frame_header((*packet)->bytes()) : std::nullopt;
  if (!header) return std::unexpected(DecoderError{ProbableDataCorruption, "unknown sample rate"});
  if (header->layer != 3) track.codec_id = header->layer == 1 ? AV_CODEC_ID_MP1 : AV_CODEC_ID_MP2;
  track.sample_rate = header->sample_rate;
  library().av_channel_layout_default(&track.ch_layout, header->channels);
  first_packet_ = std::move(*packet);
  return {};
}

std::expected<void, DecoderError> Container::select_track() {
  stream_ = default_track(*format_);
  if (!stream_) return std::unexpected(DecoderError{ProbableDataCorruption, "no tracks"});
  for (AVStream* stream : std::span(format_->streams, format_->nb_streams)) {
    if (stream != stream_) stream->discard = AVDISCARD_ALL;
  }

  AVCodecParameters& track = *stream_->codecpar;
  if (track.codec_id == AV_CODEC_ID_FLAC) describe_flac(track);
  if (track.codec_id == AV_CODEC_ID_MP3 && track.sample_rate == 0) {
    if (const auto described = describe_mpeg(track); !described) return described;
  }

  if (track.ch_layout.nb_channels <= 0) {
    return std::unexpected(DecoderError{ProbableDataCorruption, "unknown channel count"});
  }
  if (track.sample_rate <= 0) return std::unexpected(DecoderError{ProbableDataCorruption, "unknown sample rate"});
  if (track.sample_rate < lowest_sample_rate) {
    return std::unexpected(DecoderError{Unsupported, "sample rate too low"});
  }
  if (stream_->time_base.num <= 0 || stream_->time_base.den <= 0) {
    return std::unexpected(DecoderError{ProbableDataCorruption, "Unknown time base."});
  }
  return {};
}

// The next song of an Ogg FLAC station begins with its header's blocks, which the format passes on as packets.
bool Container::take_flac_header(const Packet& packet) {
  constexpr std::byte frame{0xff}, last_block{0x80}, comment{4};
  const auto bytes = packet.bytes();
  const bool is_ogg_flac = track().codec_id == AV_CODEC_ID_FLAC && source_->format() == std::string_view("ogg");
  if (!is_ogg_flac || bytes.empty() || bytes[0] == frame) return false;
  if ((bytes[0] & ~last_block) == comment && bytes.size() > 4) {
    next_song_ = read_vorbis_comment({reinterpret_cast<const char*>(bytes.data()) + 4, bytes.size() - 4});
  }
  return true;
}

// MPEG audio may have anything between its frames: padding, foreign tags, the rest of a broken frame.
bool Container::is_mpeg_junk(const Packet& packet) const {
  return stream_->codecpar->codec_id == AV_CODEC_ID_MP3 && !read_mpeg_frame_header(packet.bytes());
}

// Some stations end each song with an empty Opus packet. The library refuses it, and goes on behind it. It also refuses
// what is no Ogg any more, but only after it has searched 64 KB of that for a page.
bool Container::is_empty_packet(int result, std::int64_t bytes_taken) const {
  const bool is_ogg_opus = track().codec_id == AV_CODEC_ID_OPUS && source_->format() == std::string_view("ogg");
  return is_ogg_opus && result == AVERROR_INVALIDDATA && bytes_taken < 32 * 1024;
}

std::int64_t Container::bytes_taken() const { return io_->pos - (io_->buf_end - io_->buf_ptr); }

std::expected<std::unique_ptr<Packet>, DecoderError> Container::next_packet() {
  if (first_packet_) return std::move(first_packet_);
  auto packet = std::make_unique<Packet>();
  for (;;) {
    const std::int64_t begin = bytes_taken();
    const int result = library().av_read_frame(format_, packet->av);
    if (result < 0) {
      if (result == AVERROR_EOF && !source_error_) return nullptr;
      if (is_empty_packet(result, bytes_taken() - begin)) continue;
      return std::unexpected(failure(result));
    }
    const bool wanted =
        packet->av->stream_index == stream_->index && !is_mpeg_junk(*packet) && !take_flac_header(*packet);
    if (wanted) break;
    library().av_packet_unref(packet->av);
  }
  source_->sound_came();
  packet->opus_gain = opus_gain(track());
  if (packet->av->duration > 0) {
    const TimeBase base = time_base();
    const auto ticks =
        library().av_rescale_q(packet->av->duration, stream_->time_base, {base.numerator, base.denominator});
    packet->ticks =
        static_cast<std::uint32_t>(std::min<std::int64_t>(ticks, std::numeric_limits<std::uint32_t>::max()));
  }
  return packet;
}

const AVCodecParameters& Container::track() const { return *stream_->codecpar; }

TimeBase Container::time_base() const {
  const AVRational base = stream_->time_base;
  // MPEG audio counts in a unit common to all sample rates, far below a microsecond.
  if (std::int64_t{base.num} * 1'000'000 < base.den) return {1, std::max(1, stream_->codecpar->sample_rate)};
  return {base.num, base.den};
}

std::optional<Tags> Container::new_tags() {
  // The format keeps the picture of every song that a station sends.
  for (AVStream* stream : std::span(format_->streams, format_->nb_streams)) {
    library().av_packet_unref(&stream->attached_pic);
  }
  if (next_song_) return std::exchange(next_song_, std::nullopt);
  const int updated = (format_->event_flags & AVFMT_EVENT_FLAG_METADATA_UPDATED) |
                      (stream_->event_flags & AVSTREAM_EVENT_FLAG_METADATA_UPDATED);
  const bool are_first = std::exchange(tags_are_new_, false);
  if (!are_first && !updated) return std::nullopt;
  format_->event_flags &= ~AVFMT_EVENT_FLAG_METADATA_UPDATED;
  stream_->event_flags &= ~AVSTREAM_EVENT_FLAG_METADATA_UPDATED;
  if (library().av_dict_count(format_->metadata) + library().av_dict_count(stream_->metadata) == 0) return std::nullopt;
  const std::string_view beginning = are_first ? source_->beginning() : "";
  const auto value = [&](const char* key) { return tag(*format_, *stream_, key, beginning); };
  Tags tags{value("title"), value("artist"), value("album")};
  // Some formats would append the next song's tags to these.
  library().av_dict_free(&stream_->metadata);
  return tags;
}

std::optional<std::chrono::seconds> Container::duration() {
  const bool is_stated = stream_->duration != AV_NOPTS_VALUE || format_->duration != AV_NOPTS_VALUE;
  // Estimating it from the bit rate opens a decoder for every stream.
  if (!is_stated && format_->nb_streams == 1 && Codec::may_decode(track())) {
    library().avformat_find_stream_info(format_, nullptr);
  }
  std::int64_t seconds = 0;
  if (stream_->duration != AV_NOPTS_VALUE) {
    seconds =
        library().av_rescale_rnd(stream_->duration, stream_->time_base.num, stream_->time_base.den, AV_ROUND_ZERO);
  } else if (format_->duration != AV_NOPTS_VALUE) {
    seconds = format_->duration / AV_TIME_BASE;
  }
  if (seconds <= 0) return std::nullopt;
  return std::chrono::seconds(seconds);
}

DecoderError Container::failure(int code) {
  if (source_error_) return *source_error_;
  return from_decoding_error(code);
}

int Container::read_callback(void* self, std::uint8_t* buffer, int size) {
  auto& container = *static_cast<Container*>(self);
  const std::size_t wanted = static_cast<std::size_t>(size);
  if (container.source_error_) return AVERROR(EIO);  // the first one counts
  const auto count = container.source_->read({reinterpret_cast<std::byte*>(buffer), wanted});
  if (!count) {
    container.source_error_ = count.error();
    return AVERROR(EIO);
  }
  container.position_ += *count;
  return *count == 0 ? AVERROR_EOF : static_cast<int>(*count);
}

std::int64_t Container::seek_callback(void* self, std::int64_t offset, int whence) {
  auto& container = *static_cast<Container*>(self);
  const auto length = static_cast<std::int64_t>(*container.source_->length());
  whence &= ~AVSEEK_FORCE;
  if (whence == AVSEEK_SIZE) return length;
  if (whence == SEEK_CUR) offset += static_cast<std::int64_t>(container.position_);
  if (whence == SEEK_END) offset += length;
  if (offset < 0 || !container.source_->seek(static_cast<std::uint64_t>(offset))) return AVERROR(EINVAL);
  container.position_ = static_cast<std::uint64_t>(offset);
  return offset;
}

}  // namespace trackvault::player::audio_source_decoder
