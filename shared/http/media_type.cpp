#include "base/text.h"
#include "http/file_reply.h"

namespace http {

std::string media_type_of(std::string_view file_name) {
  static constexpr std::pair<std::string_view, std::string_view> types[] = {
      {"3g2", "audio/3gpp2"},
      {"3gp", "audio/3gpp"},
      {"aac", "audio/aac"},
      {"aif", "audio/aiff"},
      {"aifc", "audio/aiff"},
      {"aiff", "audio/aiff"},
      {"amr", "audio/amr"},
      {"ape", "audio/x-monkeys-audio"},
      {"au", "audio/basic"},
      {"avi", "video/x-msvideo"},
      {"bmp", "image/bmp"},
      {"bz2", "application/x-bzip2"},
      {"css", "text/css"},
      {"csv", "text/csv"},
      {"doc", "application/msword"},
      {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
      {"flac", "audio/flac"},
      {"flv", "video/x-flv"},
      {"gif", "image/gif"},
      {"gz", "application/gzip"},
      {"htm", "text/html"},
      {"html", "text/html"},
      {"ico", "image/x-icon"},
      {"jpeg", "image/jpeg"},
      {"jpg", "image/jpeg"},
      {"js", "application/javascript"},
      {"json", "application/json"},
      {"m3u", "audio/x-mpegurl"},
      {"m3u8", "application/vnd.apple.mpegurl"},
      {"m4a", "audio/m4a"},
      {"m4b", "audio/m4b"},
      {"m4v", "video/x-m4v"},
      {"map", "application/json"},
      {"md", "text/markdown"},
      {"mid", "audio/midi"},
      {"midi", "audio/midi"},
      {"mjs", "application/javascript"},
      {"mka", "audio/x-matroska"},
      {"mkv", "video/x-matroska"},
      {"mov", "video/quicktime"},
      {"mp2", "audio/mpeg"},
      {"mp3", "audio/mpeg"},
      {"mp4", "video/mp4"},
      {"mpc", "audio/musepack"},
      {"mpeg", "video/mpeg"},
      {"mpg", "video/mpeg"},
      {"oga", "audio/ogg"},
      {"ogg", "audio/ogg"},
      {"ogv", "video/ogg"},
      {"opus", "audio/ogg"},
      {"otf", "font/otf"},
      {"pdf", "application/pdf"},
      {"pls", "audio/x-scpls"},
      {"png", "image/png"},
      {"ra", "audio/x-pn-realaudio"},
      {"spx", "audio/ogg"},
      {"svg", "image/svg+xml"},
      {"tar", "application/x-tar"},
      {"tif", "image/tiff"},
      {"tiff", "image/tiff"},
      {"ttf", "font/ttf"},
      {"txt", "text/plain"},
      {"wasm", "application/wasm"},
      {"wav", "audio/wav"},
      {"weba", "audio/webm"},
      {"webm", "video/webm"},
      {"webp", "image/webp"},
      {"wma", "audio/x-ms-wma"},
      {"wmv", "video/x-ms-wmv"},
      {"woff", "font/woff"},
      {"woff2", "font/woff2"},
      {"wv", "audio/x-wavpack"},
      {"xhtml", "application/xhtml+xml"},
      {"xml", "text/xml"},
      {"zip", "application/zip"},
  };
  const std::size_t dot = file_name.find_last_of("./");
  if (dot != std::string_view::npos && file_name[dot] == '.') {
    const std::string_view extension = file_name.substr(dot + 1);
    for (const auto& [name, type] : types)
      if (base::equals_ignoring_case(name, extension)) return std::string(type);
  }
  return "application/octet-stream";
}

}  // namespace http
