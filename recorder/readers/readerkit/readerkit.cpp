#include "recorder/readers/readerkit/readerkit.h"

void readerkit_free_common_parameters(reader_parameters* reader) {
  g_clear_list(&reader->stream_settings, [](gpointer table) { g_hash_table_unref(static_cast<GHashTable*>(table)); });
}
