#include "recorder/takebox_av/encryption/encryption_data.h"

#include <cstring>

#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/encryption/key_holders.h"
#include "recorder/takebox_av/encryption/key_texts.h"

using namespace recorder;

namespace {

// The W3C's common system, and the recorder's own for delivering keys.
constexpr Key common_system{0x10, 0x77, 0xEF, 0xEC, 0xC0, 0xB2, 0x4D, 0x02,
                            0xAC, 0xE3, 0x3C, 0x1E, 0x52, 0xE2, 0xFB, 0x4B};
constexpr Key rotating_system{0xCA, 0x77, 0x43, 0x54, 0x6F, 0x98, 0x41, 0xB6,
                              0xB1, 0x7A, 0xB1, 0x5F, 0x7B, 0xBF, 0x67, 0x8A};

void write_counted(BoxWriter& out, const Bytes& bytes) {
  out.number(bytes.size());
  out.bytes(bytes);
}

void write_pssh(Bytes& boxes, const Key& system, const Key& key_id, const Bytes& data) {
  BoxWriter out(boxes);
  out.box("pssh", [&] {
    out.number(1 << 24);  // version 1, which lists key ids
    out.bytes(system);
    out.number(1);
    out.bytes(key_id);
    write_counted(out, data);
  });
}

Bytes holder_list(const std::vector<KeyHolder>& holders) {
  Bytes data;
  BoxWriter out(data);
  out.number(holders.size());
  for (const KeyHolder& holder : holders) {
    write_counted(out, holder.id);
    write_counted(out, holder.wrapped_key);
  }
  return data;
}

bool refuse(std::string_view why) {
  log_warning("{}", why);
  return false;
}

}  // namespace

std::unique_ptr<EncryptionData> EncryptionData::create(const takebox_av_parameters& parameters) {
  g_assert(parameters.content_encryption_type != ENCRYPTION_TYPE_NONE);
  std::unique_ptr<EncryptionData> data(new EncryptionData(parameters));
  if (data->rotates() && texts_of(parameters.encryption_certs).empty() &&
      texts_of(parameters.encryption_public_keys).empty()) {
    log_warning("Failed to create rotating pssh box: missing certificates and public keys");
    log_warning("Failed to rotating key pssh box");
    return nullptr;
  }
  return data;
}

EncryptionData::~encryption_data() { explicit_bzero(key_.data(), key_.size()); }

bool EncryptionData::update(Time now) {
  if (key_time_) {
    const std::uint64_t age = std::chrono::floor<std::chrono::seconds>(now - *key_time_).count();
    if (!rotates() || age < parameters_.rotating_key_duration_s) return true;
  }
  key_time_.reset();
  pssh_boxes_.clear();
  if (!(rotates() ? make_rotating_key() : take_fixed_key())) return false;
  key_time_ = now;
  return true;
}

bool EncryptionData::take_fixed_key() {
  if (!parameters_.fixed_key_hex) return refuse("Missing fixed content encryption key");
  if (!parameters_.fixed_key_id) return refuse("Missing fixed content encryption key id");
  if (auto valid = check_fixed_key(parameters_.fixed_key_hex, parameters_.fixed_key_id); !valid) {
    return refuse(valid.error());
  }
  decode_hex(parameters_.fixed_key_hex, key_);
  key_id_ = decode_uuid(parameters_.fixed_key_id);
  write_pssh(pssh_boxes_, common_system, key_id_, {});
  return true;
}

bool EncryptionData::make_rotating_key() {
  if (!fill_with_random_bytes(key_) || !fill_with_random_bytes(key_id_)) return false;
  const std::vector<KeyHolder> holders = wrap_for_holders(key_, parameters_);
  if (holders.empty()) return refuse("Failed to validate any of the given certificates/public keys");
  write_pssh(pssh_boxes_, common_system, key_id_, {});
  write_pssh(pssh_boxes_, rotating_system, key_id_, holder_list(holders));
  return true;
}

std::optional<SegmentEncryptor> EncryptionData::segment_encryptor() const {
  auto cipher = key_time_ ? SampleCipher::create(key_) : std::nullopt;
  if (!cipher) return std::nullopt;
  return SegmentEncryptor(std::move(*cipher), key_id_, pssh_boxes_);
}
