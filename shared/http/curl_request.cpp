#include "http/curl_request.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fmt/format.h>

#include "audio_common/url.h"

namespace http {

namespace {

std::string with_scheme(const std::string& proxy_url) {
  return proxy_url.find("://") == std::string::npos ? "http://" + proxy_url : proxy_url;
}

// "user:password" of a URL that holds credentials. The URL may be faulty.
std::string_view user_information(std::string_view url) {
  const std::size_t begin = url.find("://");
  if (begin == std::string_view::npos) return {};
  url = url.substr(begin + 3);
  url = url.substr(0, url.find_first_of("/?#"));
  const std::size_t at = url.rfind('@');
  return at == std::string_view::npos ? std::string_view() : url.substr(0, at);
}

void hide(std::string& text, std::string_view secret) {
  if (secret.empty()) return;
  for (std::size_t at = text.find(secret); at != std::string::npos; at = text.find(secret, at + 3))
    text.replace(at, secret.size(), "***");
}

// Where a request over a UNIX socket goes: "http://", the name for the Host header, the target.
struct LocalUrl {
  std::string host, target;
};
std::optional<LocalUrl> parse_local_url(std::string_view url) {
  if (!url.starts_with("http://")) return std::nullopt;
  url.remove_prefix(7);
  const std::size_t end = std::min(url.find('/'), url.size());
  LocalUrl local{std::string(url.substr(0, end)), std::string(url.substr(end))};
  if (local.target.empty()) local.target = "/";
  const auto is_forbidden = [](unsigned char c) { return c <= ' ' || c == 127; };
  if (local.host.empty() || std::ranges::any_of(url, is_forbidden)) return std::nullopt;
  return local;
}

// Debian's folder of certificate authorities, in which OpenSSL finds one by its name. The file that holds them all
// would keep the loop busy for a tenth of a second and more.
constexpr const char* authorities = "/etc/ssl/certs";
bool has_authorities_by_name() {
  std::error_code fault;
  const std::filesystem::directory_iterator files(authorities, fault);
  return std::any_of(begin(files), end(files), [](const auto& file) { return file.path().extension() == ".0"; });
}

// libcurl's own sockets are inherited by child processes, which would keep the connection open.
curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address) {
  return ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

}  // namespace

std::expected<void, std::string> check_proxy(const Proxy& proxy) {
  const auto url = audio_common::Url::parse(with_scheme(proxy.url));
  if (!url) return std::unexpected(std::string(audio_common::name(url.error())));
  if (!url->is_http()) return std::unexpected(fmt::format("unknown proxy scheme {}", url->scheme()));
  return {};
}

CurlRequest::CurlRequest(Outbound request) : request_(std::move(request)), easy_(curl_easy_init()) {
  if (!easy_) throw std::bad_alloc();
}

void CurlRequest::append(List& list, const std::string& text) {
  curl_slist* whole = curl_slist_append(list.get(), text.c_str());
  if (!whole) throw std::bad_alloc();
  static_cast<void>(list.release());
  list.reset(whole);
}

std::optional<std::string> CurlRequest::prepare() {
  for (const auto step : {&CurlRequest::set_target, &CurlRequest::set_headers, &CurlRequest::set_proxy})
    if (auto fault = (this->*step)()) return fault;
  set_method();
  set_limits();
  set_authorities();
  set(CURLOPT_ERRORBUFFER, error_text_);
  set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  set(CURLOPT_BUFFERSIZE, 65536L);
  set(CURLOPT_TCP_KEEPALIVE, 1L);
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  append(other_status_lines_, "ICY 200 OK");  // how older radio stations begin their answer
  set(CURLOPT_HTTP200ALIASES, other_status_lines_.get());
  return std::nullopt;
}

std::optional<std::string> CurlRequest::set_target() {
  set(CURLOPT_OPENSOCKETFUNCTION, &open_socket);
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  if (request_.credentials) {
    set(CURLOPT_USERNAME, request_.credentials->user.c_str());
    set(CURLOPT_PASSWORD, request_.credentials->password.c_str());
  }
  if (request_.unix_socket.empty()) {
    set(CURLOPT_URL, request_.url.c_str());
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, 10L);
    return std::nullopt;
  }
  const auto local = parse_local_url(request_.url);
  if (!local) return "invalid uri character";
  set(CURLOPT_UNIX_SOCKET_PATH, request_.unix_socket.c_str());
  set(CURLOPT_URL, ("http://" + local->host + "/").c_str());
  set(CURLOPT_REQUEST_TARGET, local->target.c_str());
  set(CURLOPT_FORBID_REUSE, 1L);
  return std::nullopt;
}

std::optional<std::string> CurlRequest::set_headers() {
  // What libcurl would add by itself: peers get the headers that were asked for.
  append(header_lines_, "Expect:");
  if (request_.body && !request_.headers.find("content-type")) append(header_lines_, "Content-Type:");
  if (!request_.unix_socket.empty() && !request_.headers.find("accept")) append(header_lines_, "Accept:");
  for (const auto& [name, value] : request_.headers) {
    if (name.empty() || !is_field(name) || !is_field(value)) return "failed to parse header value";
    append(header_lines_, value.empty() ? name + ";" : name + ": " + value);
  }
  set(CURLOPT_HTTPHEADER, header_lines_.get());
  return std::nullopt;
}

std::optional<std::string> CurlRequest::set_proxy() {
  if (!request_.unix_socket.empty() || std::holds_alternative<NoProxy>(request_.proxy)) {
    set(CURLOPT_PROXY, "");
  } else if (const auto* proxy = std::get_if<Proxy>(&request_.proxy)) {
    if (const auto usable = check_proxy(*proxy); !usable) return usable.error();
    const std::string url = with_scheme(proxy->url);
    set(CURLOPT_PROXY, url.c_str());
    set(CURLOPT_PROXYPORT, url.starts_with("https:") ? 443L : 80L);  // where the URL names none; else it is 1080
    set(CURLOPT_NOPROXY, "");                                        // the environment has no say
    if (proxy->credentials) {
      set(CURLOPT_PROXYUSERNAME, proxy->credentials->user.c_str());
      set(CURLOPT_PROXYPASSWORD, proxy->credentials->password.c_str());
    }
  } else {
    // libcurl reads all the variables but this one, which a CGI program could not trust.
    const char* upper = std::getenv("HTTP_PROXY");
    if (upper && !std::getenv("http_proxy") && request_.url.starts_with("http:")) set(CURLOPT_PROXY, upper);
  }
  return std::nullopt;
}

void CurlRequest::set_method() {
  const std::string& method = request_.method;
  if (method == "HEAD") return set(CURLOPT_NOBODY, 1L);
  if (request_.body || method == "POST" || method == "PUT" || method == "PATCH") {
    set(CURLOPT_POST, 1L);
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body ? request_.body->size() : 0));
    set(CURLOPT_POSTFIELDS, request_.body ? request_.body->data() : "");
  }
  set(CURLOPT_CUSTOMREQUEST, method.c_str());
}

void CurlRequest::set_limits() {
  set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request_.connect_limit.count()));
  set(CURLOPT_TIMEOUT_MS, static_cast<long>(request_.total_limit.count()));
  if (request_.stall_limit.count() > 0) {
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, static_cast<long>(request_.stall_limit.count()));
  }
  // Without it, ending a request whose name is still being looked up would hold the loop until the look-up ends.
  set(CURLOPT_QUICK_EXIT, 1L);
}

void CurlRequest::set_authorities() {
  static const bool are_found_by_name = has_authorities_by_name();
  if (!are_found_by_name) return;
  for (const CURLoption file : {CURLOPT_CAINFO, CURLOPT_PROXY_CAINFO}) set(file, nullptr);
  for (const CURLoption folder : {CURLOPT_CAPATH, CURLOPT_PROXY_CAPATH}) set(folder, authorities);
}

std::string CurlRequest::error_text(CURLcode fault) const {
  // libcurl names the URL's host and port, where there is only a socket's path.
  long cause = 0;
  curl_easy_getinfo(easy_.get(), CURLINFO_OS_ERRNO, &cause);
  if (fault == CURLE_COULDNT_CONNECT && !request_.unix_socket.empty() && cause != 0)
    return std::generic_category().message(static_cast<int>(cause));
  std::string text = *error_text_ ? error_text_ : curl_easy_strerror(fault);
  const auto hide_credentials = [&](std::string_view user_and_password, const std::optional<Credentials>& others) {
    hide(text, user_and_password);
    const std::size_t colon = user_and_password.find(':');
    if (colon != std::string_view::npos) hide(text, user_and_password.substr(colon + 1));
    if (others) hide(text, others->password);
  };
  hide_credentials(user_information(request_.url), request_.credentials);
  if (const auto* proxy = std::get_if<Proxy>(&request_.proxy))
    hide_credentials(user_information(with_scheme(proxy->url)), proxy->credentials);
  return text;
}

}  // namespace http
