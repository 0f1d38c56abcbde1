#include "recorder/takebox_av/outputs/codec_parameters.h"

#include "recorder/takebox_av/common/log.h"

namespace recorder {
namespace {

// Most significant bit first. After the first failure it stands still and gives zeros.
class Bits {
 public:
  explicit Bits(Extradata bytes) : bytes_(bytes) {}

  std::uint8_t read(int count) {
    if (!failed_ && !has(count)) {
      log_warning("AV1 extradata buffer overflow: Could not read uint8 at bit offset {} with length of {} bits",
                  position_, count);
      failed_ = true;
    }
    std::uint8_t value = 0;
    for (; !failed_ && count > 0; --count, ++position_)
      value = value << 1 | (bytes_[position_ / 8] >> (7 - position_ % 8) & 1);
    return value;
  }
  bool flag() { return read(1); }

  void skip(std::size_t count) {
    if (!failed_ && !has(count)) {
      log_warning("Extradata bit offset increment {} -> {} not possible - End of buffer", position_, position_ + count);
      failed_ = true;
    }
    position_ += count;
  }
  bool failed() const { return failed_; }

 private:
  bool has(std::size_t count) const { return position_ + count < 8 * bytes_.size(); }  // a header ends with a stop bit

  Extradata bytes_;
  std::size_t position_ = 0;
  bool failed_ = false;
};

// The comments name the elements as the AV1 standard does.
bool is_sequence_header(Bits& bits) {
  if (bits.flag()) {
    log_warning("Malformed av1 OBU forbidden bit");
    return false;
  }
  if (bits.read(4) != 1) return false;  // obu_type
  const bool has_extension = bits.flag(), has_size = bits.flag();
  bits.skip(1);
  if (has_extension) bits.skip(8);
  for (bool more = has_size; more;) more = bits.read(8) & 0x80;
  return true;
}

void skip_uvlc(Bits& bits) {
  int zeros = 0;
  while (!bits.flag() && !bits.failed()) ++zeros;
  if (zeros < 32) bits.skip(zeros);
  if (bits.failed()) log_warning("Missing or malformed av1 obu_size leb128 number");
}

void read_operating_points(Bits& bits, Av1Parameters& parameters) {
  int buffer_delay_length = 0;  // 0: there is no decoder model
  if (bits.flag()) {            // timing_info_present_flag
    bits.skip(64);
    if (bits.flag()) skip_uvlc(bits);  // equal_picture_interval
    if (bits.flag()) {                 // decoder_model_info_present_flag
      buffer_delay_length = bits.read(5) + 1;
      bits.skip(42);
    }
  }
  const bool has_display_delay = bits.flag();
  for (int point = 0, last = bits.read(5); point <= last; ++point) {
    bits.skip(12);  // operating_point_idc
    const std::uint8_t level = bits.read(5);
    const bool high_tier = level > 7 && bits.flag();
    if (point == 0) {
      parameters.level = level;
      parameters.tier = high_tier ? 'H' : 'M';
    }
    if (buffer_delay_length && bits.flag()) bits.skip(2 * buffer_delay_length + 1);
    if (has_display_delay && bits.flag()) bits.skip(4);
  }
}

void skip_inter_frame_tools(Bits& bits) {
  bits.skip(4);
  const bool order_hint = bits.flag();
  if (order_hint) bits.skip(2);
  const bool screen_content_tools = bits.flag() || bits.flag();  // to be chosen, or forced
  if (screen_content_tools && !bits.flag()) bits.skip(1);        // seq_choose_integer_mv
  if (order_hint) bits.skip(3);
}

}  // namespace

std::optional<H264Parameters> h264_parameters(Extradata bytes) {
  if (bytes.size() >= 4 && bytes[0] == 0 && bytes[1] == 0) {
    bytes = bytes.subspan(bytes[2] == 1 ? 3 : bytes[2] == 0 && bytes[3] == 1 ? 4 : 0);
  }
  if (bytes.size() < 4) return std::nullopt;
  return H264Parameters{bytes[1], bytes[2], bytes[3]};
}

std::optional<std::uint8_t> aac_audio_object_type(Extradata bytes) {
  if (bytes.size() < 2) return std::nullopt;
  return bytes[0] >> 3;
}

std::optional<Av1Parameters> av1_parameters(Extradata bytes) {
  Bits bits(bytes);
  if (bytes.empty() || !is_sequence_header(bits)) return std::nullopt;
  Av1Parameters parameters{.profile = bits.read(3)};
  bits.skip(1);  // still_picture
  const bool reduced = bits.flag();
  if (reduced) {
    parameters.level = bits.read(5);
  } else {
    read_operating_points(bits, parameters);
  }
  const int width_bits = bits.read(4) + 1, height_bits = bits.read(4) + 1;
  bits.skip(width_bits + height_bits);
  if (!reduced && bits.flag()) bits.skip(7);  // frame_id_numbers_present_flag
  bits.skip(3);
  if (!reduced) skip_inter_frame_tools(bits);
  bits.skip(3);
  const bool high_bit_depth = bits.flag();
  if (parameters.profile <= 2)
    parameters.bit_depth = !high_bit_depth ? 8 : parameters.profile == 2 && bits.flag() ? 12 : 10;
  if (bits.failed()) return std::nullopt;
  return parameters;
}

}  // namespace recorder
