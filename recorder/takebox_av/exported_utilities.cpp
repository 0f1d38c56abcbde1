// The utilities and the codec parsers, as C sees them.
#include <cstring>
#include <future>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

#include "base/at_end.h"
#include "glib_support/source.h"
#include "recorder/takebox_av/common/device_services.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/common/parameter_files.h"
#include "recorder/takebox_av/common/stream_settings.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/outputs/codec_parameters.h"
#include "recorder/takebox_av/takebox_av.h"

using namespace recorder;

namespace {

std::optional<std::string> log_prefix;

void show_log_prefix() { glib_support::set_log_prefix(log_prefix.value_or("") + ": "); }

}  // namespace

void rodod_av_create(const char* prefix) {
  if (prefix && !log_prefix) log_prefix = prefix;
  show_log_prefix();
}

const char* rodod_av_prefix() { return log_prefix ? log_prefix->c_str() : ""; }

void rodod_av_free() {
  log_prefix.reset();
  show_log_prefix();
}

gboolean should_audio_be_used(const char* stream_options) { return is_audio_used(or_empty(stream_options)); }

char* get_serial_number() {
  const auto number = read_serial_number();
  return number ? g_strdup(number->c_str()) : nullptr;
}

GHashTable* utility_split_options(const char* options) {
  GHashTable* table = g_hash_table_new_full(g_str_hash, g_str_equal, g_free, g_free);
  for (const auto& [key, value] : split_options(or_empty(options))) {
    g_hash_table_insert(table, g_strdup(key.c_str()), g_strdup(value.c_str()));
  }
  return table;
}

void gmain_loop_wait_for_func(GSourceFunc function, gpointer data) {
  if (g_main_context_acquire(nullptr)) {
    const base::AtEnd release([] { g_main_context_release(nullptr); });
    return g_main_context_invoke(nullptr, function, data);
  }
  std::packaged_task<void()> call([=] {
    while (function(data)) continue;
  });
  const std::future<void> done = call.get_future();
  const glib_support::Source queued = glib_support::soon(std::move(call));
  done.wait();
}

gboolean file_exists(const char* file) {
  g_assert(file);
  return g_file_test(file, G_FILE_TEST_EXISTS);
}

gboolean g_file_test_wrapper(const char* path, GFileTest test) { return g_file_test(path, test); }
int socket_wrapper(int domain, int type, int protocol) { return socket(domain, type, protocol); }
int close_wrapper(int fd) { return close(fd); }
gint64 g_get_monotonic_time_wrapper() { return g_get_monotonic_time(); }

void overwrite_str(char* text) { overwrite_data(text, std::strlen(or_empty(text))); }
void overwrite_data(void* bytes, gsize length) {
  if (bytes) explicit_bzero(bytes, length);
}

gboolean string_has_content(const char* text) { return has_content(text); }
GDateTime* datetime_from_unix(gint64 microseconds) { return date_time_of(microseconds).release(); }
guint g_strv_length_null(char** texts) { return texts_of(texts).size(); }

gboolean string_rm_char(char** text, char character) {
  if (!text || !has_content(*text)) return false;
  g_free(std::exchange(*text, g_strdup(without_characters(*text, {&character, 1}).c_str())));
  return true;
}

gboolean h264_get_profile_flags_level(GHashTable* settings, guint8* profile, guint8* flags, guint8* level) {
  const auto found = h264_parameters(StreamSettings(settings).extradata());
  if (found) std::tie(*profile, *flags, *level) = std::tie(found->profile, found->constraint_flags, found->level);
  return found.has_value();
}

gboolean aac_get_audio_object_type(GHashTable* settings, guint8* object_type) {
  const auto found = aac_audio_object_type(StreamSettings(settings).extradata());
  if (found) *object_type = *found;
  return found.has_value();
}

gboolean av1_get_codec_parameters_from_extra_data(GHashTable* settings, guint8* profile, guint8* level, char* tier,
                                                  guint8* bit_depth) {
  const auto found = av1_parameters(StreamSettings(settings).extradata());
  if (!found) return false;
  std::tie(*profile, *level, *tier) = std::tie(found->profile, found->level, found->tier);
  if (found->bit_depth) *bit_depth = found->bit_depth;
  return true;
}
