#include "recorder/readers/kfp_reader/caps.h"

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "glib_support/log.h"

namespace recorder::kfp {
namespace {

struct Codec {
  std::string_view mime_type, name;
};
constexpr Codec codecs[] = {
    {"audio/mpeg", "aac"}, {"audio/x-mulaw", "pcm_mulaw"}, {"audio/x-opus", "opus"}, {"audio/x-raw", "pcm_s24be"}};

std::optional<std::string_view> after(std::string_view text, std::string_view marker) {
  const std::size_t at = text.find(marker);
  return at == text.npos ? std::nullopt : std::optional(text.substr(at + marker.size()));
}

Result<std::string> integer_in(std::string_view field) {
  const auto found = after(field, "=(int)");
  if (!found) return failure("Failed to get integer value from '{}'.", field);
  const std::string text(*found);
  char* end = nullptr;
  const gint64 number = g_ascii_strtoll(text.c_str(), &end, 10);
  if (end == text.c_str() || *end || number == G_MININT64 || number == G_MAXINT64) {
    return failure("Illegal integer value '{}'.", text);
  }
  return text;
}

Result<std::string> bytes_in(std::string_view digits) {
  std::string bytes;
  for (std::size_t at = 0; at + 1 < digits.size(); at += 2) {
    const int high = g_ascii_xdigit_value(digits[at]), low = g_ascii_xdigit_value(digits[at + 1]);
    if (high < 0 || low < 0) return failure("Invalid hex value in '{}'", digits);
    bytes += static_cast<char>(high << 4 | low);
  }
  return bytes;
}

Result<std::string> codec_data_in(std::string_view field) {
  const auto digits = after(field, "codec_data=(buffer)");
  return digits ? bytes_in(*digits) : failure("Failed to get codec data from '{}'", field);
}

// The first of a list, whose other members look like fields of their own.
Result<std::string> stream_header_in(std::string_view field) {
  if (const auto digits = after(field, "streamheader=(buffer)< ")) return bytes_in(*digits);
  const auto failed = failure("Failed to get streamheader data from '{}'", field);
  glib_support::log_error("error: {}", failed.error());
  return failed;
}

struct Field {
  std::string_view name;
  const char* key;
  Result<std::string> (*read)(std::string_view field);
};
// The first whose name the field contains is meant, so "bitrate=" stands before "rate=".
constexpr Field fields[] = {
    {"bitrate=", "bitrate", integer_in},
    {"rate=", "samplerate", integer_in},
    {"channels=", "nbrofchannels", integer_in},
    {"codec_data=", "extradata", codec_data_in},
    {"streamheader=", "extradata", stream_header_in},
};

}  // namespace

Result<Settings> settings_of(std::string_view caps, std::string_view stream_options) {
  if (caps.empty()) return failure("Invalid caps '{}'.", caps);
  const std::string_view mime_type = caps.substr(0, caps.find(','));
  const Codec* codec = std::ranges::find(codecs, mime_type, &Codec::mime_type);
  if (codec == std::end(codecs)) return failure("Unsupported media type ({}) for recordings.", mime_type);

  const std::string_view channel = after(stream_options, "audiochannel=").value_or("1");
  Settings settings{{"mediatype", "audio"},
                    {"mimetype", std::string(mime_type)},
                    {"codec", std::string(codec->name)},
                    {"audiochannel", std::string(channel.substr(0, channel.find('&')))}};
  for (const std::string_view text : base::split(caps.substr(mime_type.size()), ',')) {
    const Field* field = std::ranges::find_if(fields, [&](const Field& known) { return text.contains(known.name); });
    if (field == std::end(fields)) continue;
    auto value = field->read(text);
    if (!value) return std::unexpected(value.error());
    settings[field->key] = std::move(*value);
  }
  settings["extradatasize"] = std::to_string(settings.contains("extradata") ? settings["extradata"].size() : 0);
  return settings;
}

}  // namespace recorder::kfp
