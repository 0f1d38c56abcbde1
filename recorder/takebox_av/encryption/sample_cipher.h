// Encrypts the samples of one segment in the scheme "cenc" (ISO/IEC 23001-7): AES-128 in counter mode, with a vector
// of 8 bytes for each sample. Owned by the segment's SegmentEncryptor.
#pragma once

#include <array>
#include <cstdint>
#include <openssl/evp.h>
#include <optional>
#include <span>

#include "base/owned.h"
#include "recorder/takebox_av/encryption/boxes.h"

namespace recorder {

using Key = std::array<std::uint8_t, 16>;  // a content key, or its id

// How a sample of H.264 or H.265 is divided: each unit has its length before it, and begins with a header.
struct NalLayout {
  std::size_t length_size, header_size;
};

class SampleCipher {
 public:
  static constexpr std::uint8_t vector_size = 8;

  // The vectors start at random: a fixed key serves many segments, tracks and recordings.
  static std::optional<SampleCipher> create(const Key& key);

  // In place: whole, or by NAL unit. Appends what a reader needs to know of the sample, its entry of "senc".
  void encrypt(std::span<std::uint8_t> sample, const std::optional<NalLayout>& layout, BoxWriter& entry);

 private:
  void apply(std::span<std::uint8_t> bytes);
  void encrypt_units(Fields sample, NalLayout layout, BoxWriter& entry);

  base::Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> context_;
  std::uint64_t next_vector_ = 0;
};

}  // namespace recorder
