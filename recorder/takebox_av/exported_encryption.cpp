// Content encryption, as C sees it.
#include <cstring>
#include <fmt/format.h>
#include <utility>

#include "recorder/takebox_av/encryption/encryption_data.h"
#include "recorder/takebox_av/encryption/key_texts.h"
#include "recorder/takebox_av/segments/segment_writer.h"
#include "recorder/takebox_av/takebox_av.h"

using namespace recorder;

gboolean encryption_data_create(SegmentWriter* writer) { return writer->create_encryption_data(); }
EncryptionData** takebox_av_encryption_data(SegmentWriter* writer) { return &writer->encryption(); }
void encryption_data_free(EncryptionData** field) { delete std::exchange(*field, nullptr); }

gboolean update_encryption_and_add_side_data(SegmentWriter* writer) {
  return writer->encryption() && writer->encryption()->update();
}

const guint8* encryption_data_get_cek(const EncryptionData* data) { return data->key().data(); }
guint32 encryption_data_get_cek_size(const EncryptionData* data) { return data->key().size(); }
const guint8* encryption_data_get_cek_id(const EncryptionData* data) { return data->key_id().data(); }
guint32 encryption_data_get_cek_id_size(const EncryptionData* data) { return data->key_id().size(); }

guint8* generate_random_bytes(gsize count) {
  base::Owned<guint8, g_free> bytes(g_new(guint8, count));
  return fill_with_random_bytes({bytes.get(), count}) ? bytes.release() : nullptr;
}

guint8* generate_uuid() { return generate_random_bytes(sizeof(Key)); }

char* binary_to_hex_string(const guint8* bytes, gsize count) {
  char* text = g_new0(char, 2 * count + 1);  // written in place, so that no copy of a key is left behind
  fmt::format_to(text, "{:02X}", fmt::join(bytes, bytes + count, ""));
  return text;
}

gboolean is_string_valid_hex(const char* text, gsize* count) {
  if (!is_hex(text)) return false;
  if (count) *count = std::strlen(text) / 2;
  return true;
}

guint8* hex_string_to_binary(const char* text, gsize* count) {
  const gsize size = std::strlen(text) / 2;
  guint8* bytes = g_new(guint8, size);
  decode_hex(text, {bytes, size});
  if (count) *count = size;
  return bytes;
}

guint8* uuid_to_binary(const char* text, gsize* count) {
  const Key bytes = decode_uuid(text);
  if (count) *count = bytes.size();
  return static_cast<guint8*>(g_memdup2(bytes.data(), bytes.size()));
}
