// Those who may open a recording: the content key, wrapped with the RSA key of each. Free of state.
#pragma once

#include <vector>

#include "recorder/takebox_av/encryption/sample_cipher.h"
#include "recorder/takebox_av/parameters.h"

namespace recorder {

struct KeyHolder {
  Bytes id;  // a certificate's SHA-1 digest, or a public key's id
  Bytes wrapped_key;
};

// For the certificates, then for the public keys. One that can't be used is logged and left out.
std::vector<KeyHolder> wrap_for_holders(const Key& key, const takebox_av_parameters& parameters);

}  // namespace recorder
