#include "zoa-edge-replicate/model/request_head.h"

#include <algorithm>
#include <cstdint>
#include <fmt/format.h>

#include "base/text.h"

namespace zoa_edge_replicate::model {

namespace {

constexpr std::string_view line_end = "\r\n";
constexpr std::string_view methods[] = {"GET", "HEAD", "POST", "PUT"};
constexpr const char* any_other_method = "OTHER";

bool is_printable(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; });
}

struct Header {
  std::string_view name;
  bool frames_body;
  bool (*admits)(std::string_view value);
};

constexpr Header headers[] = {
    {"Content-Length", true, [](auto value) { return value.size() < 19 && base::whole_number<std::uint64_t>(value); }},
    {"Transfer-Encoding", true, [](auto value) { return base::equals_ignoring_case(value, "chunked"); }},
    {"Content-Type", false, is_printable},
    {"Expect", false, [](auto value) { return base::equals_ignoring_case(value, "100-continue"); }},
    {"X-Forwarded-For", false, is_printable},
};

std::string_view take_line(std::string_view& text) {
  const std::string_view line = text.substr(0, text.find(line_end));
  text.remove_prefix(line.size() + line_end.size());
  return line;
}

}  // namespace

std::optional<std::string> admit_request_head(std::string_view head) {
  std::string_view version = take_line(head);
  const std::string_view method = base::take_until(' ', version), target = base::take_until(' ', version);
  if (!target.starts_with('/') || !is_printable(target)) return std::nullopt;
  if (version != "HTTP/1.1" && version != "HTTP/1.0") return std::nullopt;

  const bool is_known = std::ranges::find(methods, method) != std::end(methods);
  std::string admitted =
      fmt::format("{} {} {}\r\nHost: localhost\r\n", is_known ? method : any_other_method, target, version);
  bool has_framing = false;
  for (std::string_view value = take_line(head); !value.empty(); value = take_line(head)) {
    const std::string_view name = base::take_until(':', value);
    const auto is_this = [name](const Header& header) { return base::equals_ignoring_case(header.name, name); };
    const auto* const header = std::ranges::find_if(headers, is_this);
    if (header == std::end(headers)) continue;
    value = base::trimmed(value);
    if (!header->admits(value) || (header->frames_body && has_framing)) return std::nullopt;
    has_framing |= header->frames_body;
    admitted += fmt::format("{}: {}\r\n", header->name, value);
  }
  return admitted += line_end;
}

}  // namespace zoa_edge_replicate::model
