// A track's content key, its renewal, and the protection-system records that travel with each segment: one that names
// the key, and with rotating keys one that carries it for every key holder. Owned by a writer; the recording thread's.
#pragma once

#include <chrono>
#include <memory>
#include <optional>

#include "recorder/takebox_av/encryption/segment_encryptor.h"
#include "recorder/takebox_av/parameters.h"

struct encryption_data {
 public:
  using Time = std::chrono::steady_clock::time_point;

  // For parameters that ask for encryption. Failures here and below are logged.
  static std::unique_ptr<encryption_data> create(const takebox_av_parameters& parameters);
  encryption_data(const encryption_data&) = delete;
  ~encryption_data();

  // Before each segment: makes the key, or renews it when it has served its time.
  bool update(Time now = std::chrono::steady_clock::now());

  // After an update that succeeded.
  const recorder::Key& key() const { return key_; }
  const recorder::Key& key_id() const { return key_id_; }
  std::optional<recorder::SegmentEncryptor> segment_encryptor() const;

 private:
  explicit encryption_data(const takebox_av_parameters& parameters) : parameters_(parameters) {}
  bool rotates() const { return parameters_.content_encryption_type == ENCRYPTION_TYPE_ROTATING; }
  bool take_fixed_key();
  bool make_rotating_key();

  const takebox_av_parameters& parameters_;
  recorder::Key key_{}, key_id_{};
  std::optional<Time> key_time_;
  recorder::Bytes pssh_boxes_;
};

namespace recorder {
using EncryptionData = encryption_data;
}
