#include "recorder/takebox_av/encryption/sample_cipher.h"

#include <algorithm>
#include <openssl/rand.h>

namespace recorder {

std::optional<SampleCipher> SampleCipher::create(const Key& key) {
  SampleCipher cipher;
  cipher.context_.reset(EVP_CIPHER_CTX_new());
  if (!cipher.context_ ||
      EVP_EncryptInit_ex2(cipher.context_.get(), EVP_aes_128_ctr(), key.data(), nullptr, nullptr) != 1 ||
      RAND_bytes(reinterpret_cast<unsigned char*>(&cipher.next_vector_), sizeof cipher.next_vector_) != 1) {
    return std::nullopt;
  }
  return cipher;
}

void SampleCipher::encrypt(std::span<std::uint8_t> sample, const std::optional<NalLayout>& layout, BoxWriter& entry) {
  std::array<std::uint8_t, 16> counter{};  // the vector, then the number of the block
  Fields(counter).set<std::uint64_t>(0, next_vector_);
  entry.number<std::uint64_t>(next_vector_++);
  if (EVP_EncryptInit_ex2(context_.get(), nullptr, nullptr, counter.data(), nullptr) != 1) {
    throw std::runtime_error("the cipher takes no vector");
  }
  if (layout) {
    encrypt_units(Fields(sample), *layout, entry);
  } else {
    apply(sample);
  }
}

void SampleCipher::apply(std::span<std::uint8_t> bytes) {
  int written = 0;
  if (EVP_EncryptUpdate(context_.get(), bytes.data(), &written, bytes.data(), bytes.size()) != 1) {
    throw std::runtime_error("the cipher failed");
  }
}

// Whatever doesn't divide as it should is encrypted with the unit before it: nothing stays clear by accident.
void SampleCipher::encrypt_units(Fields sample, NalLayout layout, BoxWriter& entry) {
  constexpr std::size_t most_units = 40;  // "saiz" has one byte for the size of an entry
  struct Unit {
    std::size_t clear, encrypted;
  };
  std::array<Unit, most_units> units;
  std::size_t count = 0;
  const std::size_t lead = layout.length_size + layout.header_size;
  for (std::size_t at = 0; at < sample.size(); ++count) {
    const std::size_t rest = sample.size() - at;
    Unit& unit = units[count] = {0, rest};
    if (rest >= lead) {
      std::size_t size = 0;
      for (std::uint8_t byte : sample.part(at, layout.length_size)) size = size << 8 | byte;
      size += layout.length_size;
      if (size < lead || size > rest || count + 1 == most_units) size = rest;
      unit = {lead, size - lead};
    }
    apply(sample.part(at + unit.clear, unit.encrypted));
    at += unit.clear + unit.encrypted;
  }
  entry.number<std::uint16_t>(count);
  for (const Unit& unit : std::span(units).first(count)) {
    entry.number<std::uint16_t>(unit.clear);
    entry.number(unit.encrypted);
  }
}

}  // namespace recorder
