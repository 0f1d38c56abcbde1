// Turns one clear CMAF segment into an encrypted one, piece by piece as the muxer finishes them. FFmpeg's own
// encryption is of no use for fragments: it writes neither the protection-system boxes nor the vectors, so that nobody
// could read the file. Owned by the segment's file; the recording thread's.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <map>
#include <optional>
#include <string>

#include "recorder/takebox_av/encryption/boxes.h"
#include "recorder/takebox_av/encryption/sample_cipher.h"

namespace recorder {

class SegmentEncryptor {
 public:
  // `pssh_boxes` go into the header as they are.
  SegmentEncryptor(SampleCipher cipher, const Key& key_id, Bytes pssh_boxes);

  // `clear` holds whole boxes, a fragment together with its index; it is used up. `position` is where the muxer
  // believes it to lie in the file.
  using Write = std::function<void(std::span<const std::uint8_t>)>;
  std::expected<void, std::string> encrypt(std::span<std::uint8_t> clear, std::uint64_t position, const Write& write);

 private:
  struct Track {
    std::optional<NalLayout> layout;
    std::uint32_t default_sample_size = 0;
  };

  void write_header_box(const Box& box, BoxWriter& out);
  void write_sample_entry(const Box& entry, BoxWriter& out);
  // The new "moof"; the samples are encrypted where they lie. Returns by how much it grew.
  std::uint32_t write_fragment(const Box& moof, const Box& mdat, Bytes& out);
  std::size_t write_track_fragment(const Box& traf, const Box& moof, const Box& mdat, std::size_t moof_at, Bytes& out);
  void mend_random_access(const Box& mfra) const;

  SampleCipher cipher_;
  Key key_id_;
  Bytes pssh_boxes_;

  std::map<std::uint32_t, Track> tracks_;  // by id
  Track* described_ = nullptr;             // the one whose "trak" is being written
  bool describes_video_ = false;

  std::uint64_t growth_ = 0;                         // of all that came before
  std::map<std::uint64_t, std::uint64_t> moved_to_;  // the positions of the fragments
};

}  // namespace recorder
