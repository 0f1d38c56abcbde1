#include "audio_common/url.h"

#include <algorithm>
#include <array>
#include <vector>

#include "audio_common/url_host.h"
#include "base/text.h"

namespace audio_common {

namespace {

using Fault = std::unexpected<UrlFault>;

struct Scheme {
  std::string_view name;
  std::uint16_t port;
};
// Those whose URLs always have a host and a path, and take "\" for "/".
constexpr Scheme special_schemes[] = {{"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}, {"ftp", 21}, {"file", 0}};

const Scheme* find_special(std::string_view scheme) {
  const auto found = std::ranges::find(special_schemes, scheme, &Scheme::name);
  return found == std::end(special_schemes) ? nullptr : found;
}

// What is escaped besides control characters and everything that is no ASCII.
constexpr std::string_view fragment_set = " \"<>`";
constexpr std::string_view query_set = " \"#<>";
constexpr std::string_view special_query_set = " \"#<>'";
constexpr std::string_view path_set = " \"#<>?`{}";
constexpr std::string_view user_set = " \"#<>?`{}/:;=@[\\]^|";

std::string cleaned(std::string_view text) {
  const auto is_blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
  std::string out(text);
  std::erase_if(out, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
  return out;
}

// "." counts as 1 and ".." as 2, each dot also as "%2e"; anything else as 0.
int dots(std::string_view segment) {
  int count = 0;
  while (!segment.empty()) {
    const bool escaped =
        segment.size() >= 3 && segment[0] == '%' && segment[1] == '2' && base::lower_case(segment[2]) == 'e';
    if (!escaped && segment[0] != '.') return 0;
    segment.remove_prefix(escaped ? 3 : 1);
    ++count;
  }
  return count <= 2 ? count : 0;
}

std::string_view take_before(std::string_view& rest, std::string_view ends) {
  const auto end = std::min(rest.find_first_of(ends), rest.size());
  const auto taken = rest.substr(0, end);
  rest.remove_prefix(end);
  return taken;
}

constexpr std::string_view fault_names[] = {
    "EmptyHost",
    "IdnaError",
    "InvalidPort",
    "InvalidIpv4Address",
    "InvalidIpv6Address",
    "InvalidDomainCharacter",
    "RelativeUrlWithoutBase",
    "Overflow",
};

}  // namespace

// Takes a text apart and puts the parts together in their standard form.
class UrlParser {
 public:
  using Step = std::expected<void, UrlFault>;

  std::expected<Url, UrlFault> parse(std::string_view text) {
    // Escaping makes a text three times as long at most, and places are kept in 32 bits.
    if (text.size() > UINT32_MAX / 4) return Fault(UrlFault::Overflow);
    const std::string clean = cleaned(text);
    std::string_view rest = clean;
    if (const auto hash = rest.find('#'); hash != rest.npos) {
      fragment_ = percent_encode(rest.substr(hash + 1), fragment_set);
      rest = rest.substr(0, hash);
    }
    if (!take_scheme(rest)) return Fault(UrlFault::RelativeUrlWithoutBase);
    const Step done = after_scheme(rest);
    if (!done) return Fault(done.error());
    return put_together();
  }

 private:
  bool take_scheme(std::string_view& rest) {
    const auto colon = rest.find(':');
    if (colon == rest.npos || colon == 0 || !base::is_letter(rest[0])) return false;
    const auto name = rest.substr(0, colon);
    for (const char c : name)
      if (!base::is_letter_or_digit(c) && c != '+' && c != '-' && c != '.') return false;
    scheme_ = base::lower_case(name);
    special_ = find_special(scheme_);
    rest.remove_prefix(colon + 1);
    return true;
  }
  bool is_slash(char c) const { return c == '/' || (special_ && c == '\\'); }
  bool has_two_slashes(std::string_view rest) const {
    return rest.size() >= 2 && is_slash(rest[0]) && is_slash(rest[1]);
  }

  Step after_scheme(std::string_view rest) {
    if (scheme_ == "file") return file(rest);
    if (special_) {
      while (!rest.empty() && is_slash(rest[0])) rest.remove_prefix(1);
      return authority(rest);
    }
    if (rest.starts_with("//")) return authority(rest.substr(2));
    if (rest.starts_with('/')) return path_and_query(rest);
    opaque_path_ = percent_encode(take_before(rest, "?"), "");
    return query(rest);
  }

  Step file(std::string_view rest) {
    if (has_two_slashes(rest)) {
      rest.remove_prefix(2);
      const auto name = take_before(rest, "/\\?");
      auto host = name.empty() ? std::string() : parse_special_host(name);
      if (!host) return Fault(host.error());
      host_ = *host == "localhost" ? "" : std::move(*host);
      return path_and_query(rest);
    }
    host_ = "";
    return path_and_query(rest);
  }

  Step authority(std::string_view rest) {
    std::string_view host = take_before(rest, special_ ? "/\\?" : "/?");
    const auto at = host.rfind('@');
    if (at != host.npos) {
      set_user_info(host.substr(0, at));
      host.remove_prefix(at + 1);
      if (host.empty()) return Fault(UrlFault::EmptyHost);
    }
    const auto colon = host.find(':', host.starts_with('[') ? std::min(host.find(']'), host.size()) : 0);
    const bool has_port = colon != host.npos;
    if (has_port) {
      if (const Step read = port(host.substr(colon + 1)); !read) return read;
      host = host.substr(0, colon);
    }
    if (host.empty() && (special_ || has_port || at != host.npos)) return Fault(UrlFault::EmptyHost);
    auto parsed = special_ ? parse_special_host(host) : parse_other_host(host);
    if (!parsed) return Fault(parsed.error());
    host_ = std::move(*parsed);
    return path_and_query(rest);
  }
  void set_user_info(std::string_view text) {
    const auto colon = std::min(text.find(':'), text.size());
    user_info_ = percent_encode(text.substr(0, colon), user_set);
    if (colon + 1 < text.size()) user_info_ += ":" + percent_encode(text.substr(colon + 1), user_set);
  }
  Step port(std::string_view digits) {
    std::uint32_t value = 0;
    for (const char c : digits) {
      if (!base::is_digit(c)) return Fault(UrlFault::InvalidPort);
      value = value * 10 + (c - '0');
      if (value > UINT16_MAX) return Fault(UrlFault::InvalidPort);
    }
    if (!digits.empty() && !(special_ && special_->port == value)) port_ = value;
    return {};
  }

  // The path begins with a slash, or there is none.
  Step path_and_query(std::string_view rest) {
    if (!rest.empty() && is_slash(rest[0]))
      rest.remove_prefix(1);
    else if (!special_ && (rest.empty() || rest[0] == '?'))
      return query(rest);
    return path(rest);
  }
  Step path(std::string_view rest) {
    const std::string_view ends = special_ ? "/\\?" : "/?";
    for (;;) {
      const auto segment = take_before(rest, ends);
      const bool last = rest.empty() || rest[0] == '?';
      const int up = dots(segment);
      if (up == 2 && !segments_.empty()) segments_.pop_back();
      if (up == 0)
        segments_.push_back(percent_encode(segment, path_set));
      else if (last)
        segments_.emplace_back();
      if (last) return query(rest);
      rest.remove_prefix(1);
    }
  }
  Step query(std::string_view rest) {
    if (!rest.empty()) query_ = percent_encode(rest.substr(1), special_ ? special_query_set : query_set);
    return {};
  }

  Url put_together() const {
    Url url;
    std::string& out = url.text_;
    const auto here = [&] { return std::uint32_t(out.size()); };
    out = scheme_;
    url.scheme_end_ = here();
    out += ':';
    if (host_) out += "//";
    url.user_begin_ = here();
    out += user_info_;
    if (!user_info_.empty()) out += '@';
    url.host_begin_ = here();
    if (host_) out += *host_;
    if (port_) out += ":" + std::to_string(*port_);
    // Without it, the path would read as a host.
    if (!host_ && !opaque_path_ && segments_.size() > 1 && segments_[0].empty()) out += "/.";
    if (opaque_path_) out += *opaque_path_;
    for (const std::string& segment : segments_) out += "/" + segment;
    if (query_) out += "?" + *query_;
    if (fragment_) out += "#" + *fragment_;
    return url;
  }

  std::string scheme_;
  const Scheme* special_ = nullptr;
  std::string user_info_;  // "user:password", escaped
  std::optional<std::string> host_;
  std::optional<std::uint16_t> port_;
  std::optional<std::string> opaque_path_;
  std::vector<std::string> segments_;
  std::optional<std::string> query_, fragment_;
};

std::string_view name(UrlFault fault) { return fault_names[int(fault)]; }

std::expected<Url, UrlFault> Url::parse(std::string_view text) { return UrlParser().parse(text); }

std::string Url::text_without_credentials() const { return text_.substr(0, user_begin_) + text_.substr(host_begin_); }

std::expected<Url, std::string> read_url(std::string_view text) {
  auto url = Url::parse(text);
  if (!url) return std::unexpected("Failed to parse URL:\n" + std::string(name(url.error())));
  return std::move(*url);
}

}  // namespace audio_common
