#include "recorder/takebox_av/encryption/key_holders.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <pemkit.h>

#include "glib_support/handles.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/encryption/key_texts.h"

namespace recorder {
namespace {

using glib_support::Text;
using PublicKey = base::Owned<EVP_PKEY, EVP_PKEY_free>;

struct Recipient {
  Bytes id;
  PublicKey key;
};

template <class... T>
std::nullopt_t refuse(fmt::format_string<T...> format, T&&... values) {
  log_warning(format, std::forward<T>(values)...);
  return std::nullopt;
}

auto source_of(const Text& pem) { return base::Owned<BIO, BIO_free>(BIO_new_mem_buf(pem.get(), -1)); }

// Without it OpenSSL would ask at the terminal, should the text be a locked key.
int no_password(char*, int, int, void*) { return -1; }

std::optional<Recipient> read_certificate(const char* id) {
  const Text pem(pemkit_get_pem(id, nullptr));
  if (!pem) return refuse("Failed to read pem data of certificate {}", id);
  const base::Owned<X509, X509_free> certificate(
      PEM_read_bio_X509(source_of(pem).get(), nullptr, no_password, nullptr));
  if (!certificate) return refuse("Failed to convert pem data to x509 for certificate with id: {}", id);
  if (X509_cmp_current_time(X509_get0_notAfter(certificate.get())) <= 0) {
    return refuse("Failed to use certificate: {}, it has expired", id);
  }
  PublicKey key(X509_get_pubkey(certificate.get()));
  if (!key) return refuse("Failed to get the public key of the certificate with id: {}", id);
  if (EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_NONE) {
    return refuse("Failed to identify the encryption type of certificate with id {}", id);
  }
  Bytes digest(SHA_DIGEST_LENGTH);
  if (X509_digest(certificate.get(), EVP_sha1(), digest.data(), nullptr) != 1) {
    return refuse("Failed to digest X509 cert with id {}", id);
  }
  return Recipient{std::move(digest), std::move(key)};
}

std::optional<Recipient> read_public_key(const char* escaped_pem, const char* id) {
  const Text pem(g_strcompress(escaped_pem));
  // A private key that was given by mistake stays out of the log.
  const char* shown = std::string_view(pem.get()).contains("PRIVATE KEY") ? "a private key" : pem.get();
  PublicKey key(PEM_read_bio_PUBKEY(source_of(pem).get(), nullptr, no_password, nullptr));
  if (!key) return refuse("Failed to get the public key from: {}", shown);
  if (EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_NONE) {
    return refuse("Failed to identify the encryption type of the public key {}", shown);
  }
  const Key bytes = decode_uuid(id);
  return Recipient{{bytes.begin(), bytes.end()}, std::move(key)};
}

// RSAES-OAEP with SHA-1, which is OpenSSL's default.
std::optional<Bytes> wrap(const Key& key, EVP_PKEY* with) {
  const base::Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new(with, nullptr));
  if (!context) return refuse("Failed to create encryption context");
  if (const int code = EVP_PKEY_encrypt_init(context.get()); code <= 0) {
    log_warning("Failed to initialize encryption context, code: {}", code);
    if (code == -2) log_warning("Encryption not supported by provided public key algorithm");
    return std::nullopt;
  }
  if (EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING) <= 0) {
    return refuse("Failed to set the padding of RSA");
  }
  std::size_t size = 0;
  if (EVP_PKEY_encrypt(context.get(), nullptr, &size, key.data(), key.size()) <= 0) {
    return refuse("Failed to get the size of the encrypted cek");
  }
  Bytes wrapped(size);
  if (EVP_PKEY_encrypt(context.get(), wrapped.data(), &size, key.data(), key.size()) <= 0) {
    return refuse("Failed to encrypt cek with the pkey");
  }
  wrapped.resize(size);
  return wrapped;
}

}  // namespace

std::vector<KeyHolder> wrap_for_holders(const Key& key, const takebox_av_parameters& parameters) {
  std::vector<KeyHolder> holders;
  using Complaint = fmt::format_string<const char*&>;
  const auto add = [&](std::optional<Recipient> recipient, const char* id, Complaint unreadable, Complaint not_rsa) {
    if (!recipient) return log_warning(unreadable, id);
    if (EVP_PKEY_get_base_id(recipient->key.get()) != EVP_PKEY_RSA) return log_warning(not_rsa, id);
    if (auto wrapped = wrap(key, recipient->key.get()))
      holders.push_back({std::move(recipient->id), std::move(*wrapped)});
  };
  for (const char* id : texts_of(parameters.encryption_certs)) {
    add(read_certificate(id), id, "Failed to digest certificate: {}", "Certificate must have an RSA public key ({})");
  }
  const auto keys = texts_of(parameters.encryption_public_keys), ids = texts_of(parameters.encryption_public_key_ids);
  g_assert(keys.size() == ids.size());
  for (std::size_t i = 0; i < keys.size(); ++i) {
    add(read_public_key(keys[i], ids[i]), ids[i], "Invalid pem for public key: {}", "Public key not an RSA key: {}");
  }
  ERR_clear_error();
  return holders;
}

}  // namespace recorder
