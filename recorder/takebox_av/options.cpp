#include "recorder/takebox_av/options.h"

#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "base/owned.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/encryption/key_texts.h"
#include "recorder/takebox_av/takebox_av.h"

namespace recorder {
namespace {

// As file names, which GLib takes as they are: as strings it would refuse all but ASCII, since no locale is set.
constexpr GOptionArg text = G_OPTION_ARG_FILENAME, texts = G_OPTION_ARG_FILENAME_ARRAY;
constexpr GOptionArg flag = G_OPTION_ARG_NONE, number = G_OPTION_ARG_INT, long_number = G_OPTION_ARG_INT64;

void wipe_fixed_key(std::span<char*> arguments) {
  constexpr std::string_view option = "--encryption-fixed-key", with_value = "--encryption-fixed-key=";
  for (std::size_t i = 1; i < arguments.size(); ++i) {
    if (arguments[i - 1] == option) {
      overwrite_str(arguments[i]);
    } else if (std::string_view(arguments[i]).starts_with(with_value)) {
      overwrite_str(arguments[i] + with_value.size());
    }
  }
}

// The numbers that were read hold, even if they are too few.
void read_limits(const char* value, guint64& min, guint64& desired, guint64& max) {
  if (has_content(value) && std::sscanf(value, "%" SCNu64 ",%" SCNu64 ",%" SCNu64, &min, &desired, &max) != 3) {
    log_warning("Odd min,desired,max setting value '{}' found, ignoring", value);
  }
}

}  // namespace

std::vector<GOptionEntry> Options::entries() {
  return {
      {"recording-id", 'r', 0, text, &recording_id, "Premade id of the recording.", "Recording Id"},
      {"group-id", 'g', 0, text, &group_id, "Group id of the recording.", "Group Id"},
      {"storage-id", 's', 0, text, &storage_id, "The storage to record to.", "Storage id"},
      {"stream-options", 'o', 0, text, &stream_options, "The stream options to record with.", "Stream options"},
      {"event-name", 'e', 0, text, &event_name, "The name of the event for the recording.", "Event name"},
      {"trigger-name", 't', 0, text, &trigger_name, "The name of the trigger of the recording.", "Trigger name"},
      {"trigger-time", 0, 0, text, &trigger_time, "The time of the trigger of the recording, in ISO8601 format.",
       "Trigger time"},
      {"pre-duration", 'b', 0, number, &pre_duration, "The pre duration in ms.", "Pre duration"},
      {"post-duration", 'p', 0, number, &post_duration, "The post duration in ms.", "Post duration"},
      {"max-buf-size", 'm', 0, long_number, &max_buf_size, "The max media buffer size in bytes.",
       "Max media buffer size"},
      {"latency", 'l', 0, number, &latency, "The latency in ms, not supported, yet", "Latency"},
      {"pre-buffer", 'n', 0, flag, &pre_buffer, "If to start in pre-buffering and not record until start signal."},
      {"stop-on-start", 0, 0, flag, &stop_on_start, "If to stop, after post duration, when receiving start signal."},
      {"force-duration", 0, 0, number, &force_duration, "The forced duration of recording segments in s",
       "Forced segment duration"},
      {"destination-id", 'd', 0, text, &destination_id, "The destination to record to.", "Destination id"},
      {"stream-test", 0, 0, flag, &stream_test, "If to test that streams can be started and then exit."},
      {"fifo-tav", 0, 0, text, &fifo_tav, "The fifo for receiving messages from the mgr"},
      {"fifo-mgr", 0, 0, text, &fifo_mgr, "The fifo for sending messages to the mgr"},
      {"max-retention-time", 0, 0, long_number, &max_retention_time, "The maximum retention time in s.",
       "Maximum retention time"},
      {"container-format", 'c', 0, text, &container_format,
       "The type of container to create, possible values are matroska (default), mp4 and cmaf (mp4 variant).",
       "Container format"},
      {"prefix", 0, 0, text, &prefix, "Path prefix to be inserted."},
      {"postfix", 0, 0, text, &postfix, "Path postfix to be inserted."},
      {"span-duration", 0, 0, long_number, &span_duration, "The split duration of spans in s", "Span duration"},
      {"segment-duration", 0, 0, text, &segment_duration,
       "The minimum, desired and maximum duration of segments in seconds.", "Min,desired,max duration"},
      {"segment-size", 0, 0, text, &segment_size, "The minimum, desired and maximum size of segments in bytes.",
       "Min,desired,max size"},
      {"send-statistics", 0, 0, flag, &send_statistics, "If to send statistics to recording manager over pipelink."},
      {"no-user-switch", 0, 0, flag, &no_user_switch,
       "Do not switch to a different user if we have 'root' as a real user"},
      {"encryption-cert", 0, 0, texts, &encryption_certs,
       "Certificate id to use for asymmetric key encryption. Use multiples of this option to add multiple "
       "certificates.",
       "Certificate id"},
      {"encryption-public-key", 0, 0, texts, &encryption_public_keys,
       "Public key to use for asymmetric key encryption. Use multiples of this option to add multiple public keys."
       "Each --encryption-public-key must be paired with a --encryption-public-key-id",
       "Public key"},
      {"encryption-public-key-id", 0, 0, texts, &encryption_public_key_ids,
       "The id of a public key, must be supplied for each --encryption-public-key specified.", "Public key id"},
      {"encryption-rotating-key-duration", 0, 0, long_number, &rotating_key_duration,
       "Key duration for rotating encryption", "The duration in seconds for which each symmetric key will be used for"},
      {"encryption-fixed-key", 0, 0, text, &fixed_key,
       "Content encryption key used for fixed key encryption, hex encoded",
       "The hex encoded symmetric content encryption key"},
      {"encryption-fixed-key-id", 0, 0, text, &fixed_key_id, "A hex encoded 128bit identifier for encryption-fixed-key",
       "The 128bit key id for encryption-fixed-key"},
      {"upload-options", 'u', 0, text, &upload_options, "The upload configuration used for single upload.",
       "Upload options"},
      {},
  };
}

Options::~Options() {
  overwrite_str(fixed_key);
  for (const GOptionEntry& entry : entries()) {
    if (entry.arg == text) g_free(*static_cast<char**>(entry.arg_data));
    if (entry.arg == texts) g_strfreev(*static_cast<char***>(entry.arg_data));
  }
}

glib_support::Result<> Options::parse(int argc, char** argv) {
  const base::Owned<GOptionContext, g_option_context_free> context(g_option_context_new(""));
  g_option_context_set_summary(context.get(), "Makes recordings.");
  g_option_context_add_main_entries(context.get(), entries().data(), nullptr);
  std::vector<char*> arguments(argv, argv + argc);  // GLib takes out what it has read
  int count = argc;
  char** rest = arguments.data();
  glib_support::ErrorOut error;
  const bool parsed = g_option_context_parse(context.get(), &count, &rest, error);
  wipe_fixed_key({argv, argv + argc});
  if (!parsed) return error.take();
  return {};
}

Outcome Options::fill(takebox_av_parameters& parameters) const {
  parameters.recording_id = recording_id;
  parameters.group_id = group_id;
  parameters.storage_id = storage_id;
  parameters.destination_id = destination_id;
  parameters.stream_options_raw = or_empty(stream_options);
  parameters.upload_options = upload_options;
  parameters.container_format = container();
  parameters.path_prefix = or_empty(prefix);
  parameters.path_postfix = or_empty(postfix);
  parameters.pre_duration_ms = pre_duration;
  parameters.post_duration_ms = post_duration;
  parameters.latency_ms = latency;
  parameters.force_duration_s = force_duration;
  parameters.span_duration_s = span_duration;
  parameters.max_retention_time_s = max_retention_time;
  parameters.send_statistics = send_statistics;
  parameters.pre_buffering = pre_buffer;
  parameters.stop_on_start = stop_on_start;
  parameters.stop_requested = stop_on_start && !pre_buffer;
  parameters.stop_mode = STOP_MODE_POST_DURATION;
  parameters.stop_delay_us = parameters.post_duration_ms * std::int64_t{1000};

  const auto valid = fill_encryption(parameters);
  if (valid) return {};
  log_error("{}", valid.error());
  return std::unexpected(ExitStatus::InvalidArgument);
}

const char* Options::container() const {
  if (file_exists("/etc/recording/tmp_use_mp4")) return "mp4";
  if (has_content(container_format)) return container_format;
  return file_exists("/etc/recording/tmp_use_cmaf_as_default") ? "cmaf" : "matroska";
}

std::expected<void, std::string> Options::fill_encryption(takebox_av_parameters& parameters) const {
  using std::unexpected;
  const bool has_holders = encryption_certs || encryption_public_keys;
  if (!fixed_key && !has_holders) return {};
  if (std::string_view(parameters.container_format) != "cmaf") {
    return unexpected(
        fmt::format("The container format {} is not supported when using encryption", parameters.container_format));
  }

  if (fixed_key) {
    if (has_holders) {
      return unexpected(
          "encryption-fixed-key should not be set with encryption-cert or encryption-public-key. "
          "Use either encryption-fixed-key or encryption-cert/encryption-public-key");
    }
    if (!fixed_key_id) return unexpected("encryption-fixed-key-id is missing");
    parameters.content_encryption_type = ENCRYPTION_TYPE_FIXED;
    parameters.fixed_key_hex = fixed_key;
    parameters.fixed_key_id = fixed_key_id;
    return check_fixed_key(fixed_key, fixed_key_id);
  }

  const auto keys = texts_of(encryption_public_keys), ids = texts_of(encryption_public_key_ids);
  if (keys.size() != ids.size()) {
    return unexpected(
        fmt::format("Number of public keys ({}) and key ids ({}) do not match. Each public key must be accompanied "
                    "with one and only one id.",
                    keys.size(), ids.size()));
  }
  for (const char* id : ids) {
    if (!is_uuid(id)) return unexpected(fmt::format("The public key id {} is not a valid RFC UUID", id));
  }
  parameters.content_encryption_type = ENCRYPTION_TYPE_ROTATING;
  parameters.encryption_certs = encryption_certs;
  parameters.encryption_public_keys = encryption_public_keys;
  parameters.encryption_public_key_ids = encryption_public_key_ids;
  parameters.rotating_key_duration_s = rotating_key_duration;
  return {};
}

void Options::override_segment_limits(takebox_av_parameters& parameters) const {
  read_limits(segment_duration, parameters.segment_duration_min_s, parameters.segment_duration_desired_s,
              parameters.segment_duration_max_s);
  read_limits(segment_size, parameters.segment_size_min, parameters.segment_size_desired, parameters.segment_size_max);
}

}  // namespace recorder
