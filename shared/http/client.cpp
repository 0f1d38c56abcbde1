#include "http/client.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fmt/format.h>

#include "http/transfers.h"

namespace http {

namespace {

namespace asio = audio_common::asio;

constexpr std::size_t read_ahead = std::size_t{256} << 10;

struct ListDeleter {
  void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using List = std::unique_ptr<curl_slist, ListDeleter>;

void append(List& list, const std::string& text) {
  curl_slist* whole = curl_slist_append(list.get(), text.c_str());
  if (!whole) throw std::bad_alloc();
  static_cast<void>(list.release());
  list.reset(whole);
}

std::string with_scheme(const std::string& proxy_url) {
  return proxy_url.find("://") == std::string::npos ? "http://" + proxy_url : proxy_url;
}

// "user:password" of a URL that holds credentials.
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

// Debian's folder of certificate authorities, in which OpenSSL finds one by its name. The file that holds them all
// would keep the loop busy for a tenth of a second and more.
constexpr const char* authorities = "/etc/ssl/certs";
bool has_authorities_by_name() {
  std::error_code fault;
  const std::filesystem::directory_iterator files(authorities, fault);
  return std::any_of(begin(files), end(files), [](const auto& file) { return file.path().extension() == ".0"; });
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

}  // namespace

std::expected<void, std::string> check_proxy(const Proxy& proxy) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  const CURLUcode fault =
      curl_url_set(url.get(), CURLUPART_URL, with_scheme(proxy.url).c_str(), CURLU_NON_SUPPORT_SCHEME);
  if (fault != CURLUE_OK) return std::unexpected(curl_url_strerror(fault));
  char* scheme = nullptr;
  curl_url_get(url.get(), CURLUPART_SCHEME, &scheme, 0);
  const std::string name = scheme ? scheme : "";
  curl_free(scheme);
  if (name != "http" && name != "https") return std::unexpected("unknown proxy scheme: " + name);
  return {};
}

// One request and its answer. Everything ends with the object.
class Transfer final : public Download {
 public:
  Transfer(std::shared_ptr<Transfers> transfers, Outbound request)
      : transfers_(std::move(transfers)),
        request_(std::move(request)),
        easy_(curl_easy_init()),
        changed_(transfers_->executor()) {}
  ~Transfer() override {
    if (is_started_) transfers_->remove(easy_);
    curl_easy_cleanup(easy_);
  }

  // Returns at the end of the answer's head.
  Task<std::expected<void, ClientError>> start() {
    if (auto fault = prepare()) co_return std::unexpected(ClientError{ClientError::Kind::invalid, std::move(*fault)});
    is_started_ = true;
    transfers_->add(easy_, &ended_);
    while (!has_head_ && !result_) co_await changed_.wait();
    if (!has_head_) co_return std::unexpected(error());
    co_return std::expected<void, ClientError>();
  }

  unsigned status() const override { return status_; }
  const Headers& headers() const override { return headers_; }

  Task<std::expected<std::string, ClientError>> read() override {
    while (arrived_.empty() && !result_) co_await changed_.wait();
    if (arrived_.empty() && *result_ != CURLE_OK) co_return std::unexpected(error());
    std::string taken = std::exchange(arrived_, {});
    if (std::exchange(is_paused_, false)) curl_easy_pause(easy_, CURLPAUSE_CONT);
    co_return taken;
  }

 private:
  template <class Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(easy_, option, value);
  }

  // The error is a text about what no request can be made of.
  std::optional<std::string> prepare();
  std::optional<std::string> set_headers();
  void set_method();
  std::optional<std::string> set_proxy();

  static std::size_t on_head_line(const char* data, std::size_t, std::size_t size, Transfer* self);
  static std::size_t on_body(const char* data, std::size_t, std::size_t size, Transfer* self);

  bool is_followed() const {
    return request_.unix_socket.empty() && status_ >= 300 && status_ < 400 && headers_.find("location");
  }
  ClientError error() const;

  std::shared_ptr<Transfers> transfers_;
  Outbound request_;
  CURL* easy_;
  List header_lines_;
  List icy_status_{curl_slist_append(nullptr, "ICY 200 OK")};  // how older radio stations begin their answer
  char error_text_[CURL_ERROR_SIZE] = "";
  Transfers::Ended ended_ = [this](CURLcode result) {
    result_ = result;
    changed_.notify_all();
  };
  bool is_started_ = false;

  unsigned status_ = 0;
  Headers headers_;
  bool has_head_ = false;
  std::string arrived_;
  bool is_paused_ = false;
  std::optional<CURLcode> result_;
  audio_common::Wakeup changed_;
};

std::optional<std::string> Transfer::prepare() {
  if (!easy_) throw std::bad_alloc();
  if (request_.unix_socket.empty()) {
    set(CURLOPT_URL, request_.url.c_str());
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, 10L);
  } else {
    const auto local = parse_local_url(request_.url);
    if (!local) return "invalid uri character";
    set(CURLOPT_UNIX_SOCKET_PATH, request_.unix_socket.c_str());
    set(CURLOPT_URL, ("http://" + local->host + "/").c_str());
    set(CURLOPT_REQUEST_TARGET, local->target.c_str());
    set(CURLOPT_FORBID_REUSE, 1L);
  }
  if (auto fault = set_headers()) return fault;
  set_method();
  if (auto fault = set_proxy()) return fault;
  if (request_.credentials) {
    set(CURLOPT_USERNAME, request_.credentials->user.c_str());
    set(CURLOPT_PASSWORD, request_.credentials->password.c_str());
  }

  static const bool finds_authorities_by_name = has_authorities_by_name();
  if (finds_authorities_by_name) {
    for (const CURLoption file : {CURLOPT_CAINFO, CURLOPT_PROXY_CAINFO}) set(file, nullptr);
    for (const CURLoption folder : {CURLOPT_CAPATH, CURLOPT_PROXY_CAPATH}) set(folder, authorities);
  }
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  set(CURLOPT_HTTP200ALIASES, icy_status_.get());
  set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request_.connect_limit.count()));
  set(CURLOPT_TIMEOUT_MS, static_cast<long>(request_.total_limit.count()));
  if (request_.stall_limit.count() > 0) {
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, static_cast<long>(request_.stall_limit.count()));
  }
  set(CURLOPT_TCP_KEEPALIVE, 1L);
  // Without it, ending a request whose name is still being looked up would hold the loop until the look-up ends.
  set(CURLOPT_QUICK_EXIT, 1L);
  set(CURLOPT_BUFFERSIZE, 65536L);
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  set(CURLOPT_ERRORBUFFER, error_text_);
  set(CURLOPT_HEADERFUNCTION, &Transfer::on_head_line);
  set(CURLOPT_HEADERDATA, this);
  set(CURLOPT_WRITEFUNCTION, &Transfer::on_body);
  set(CURLOPT_WRITEDATA, this);
  return std::nullopt;
}

std::optional<std::string> Transfer::set_headers() {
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

void Transfer::set_method() {
  const std::string& method = request_.method;
  if (method == "HEAD") return set(CURLOPT_NOBODY, 1L);
  if (method == "GET" && !request_.body) return set(CURLOPT_HTTPGET, 1L);
  if (request_.body || method == "POST" || method == "PUT" || method == "PATCH") {
    set(CURLOPT_POST, 1L);
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body ? request_.body->size() : 0));
    set(CURLOPT_POSTFIELDS, request_.body ? request_.body->data() : "");
  }
  set(CURLOPT_CUSTOMREQUEST, method.c_str());
}

std::optional<std::string> Transfer::set_proxy() {
  if (!request_.unix_socket.empty() || std::holds_alternative<NoProxy>(request_.proxy)) {
    set(CURLOPT_PROXY, "");
    return std::nullopt;
  }
  if (const auto* proxy = std::get_if<Proxy>(&request_.proxy)) {
    if (const auto usable = check_proxy(*proxy); !usable) return usable.error();
    const std::string url = with_scheme(proxy->url);
    set(CURLOPT_PROXY, url.c_str());
    set(CURLOPT_PROXYPORT, url.starts_with("https:") ? 443L : 80L);  // where the URL names none; else it is 1080
    set(CURLOPT_NOPROXY, "");                                        // the environment has no say
    if (!proxy->credentials) return std::nullopt;
    set(CURLOPT_PROXYUSERNAME, proxy->credentials->user.c_str());
    set(CURLOPT_PROXYPASSWORD, proxy->credentials->password.c_str());
    return std::nullopt;
  }
  // libcurl reads all the variables but this one, which a CGI program could not trust.
  const char* upper = std::getenv("HTTP_PROXY");
  if (upper && !std::getenv("http_proxy") && request_.url.starts_with("http:")) set(CURLOPT_PROXY, upper);
  return std::nullopt;
}

std::size_t Transfer::on_head_line(const char* data, std::size_t, std::size_t size, Transfer* self) {
  if (self->has_head_) return size;  // fields behind a chunked body
  std::string_view line(data, size);
  line = line.substr(0, line.find_first_of("\r\n"));
  if (line.starts_with("HTTP/") || line.starts_with("ICY ")) {
    self->headers_.clear();
    long status = 0;
    curl_easy_getinfo(self->easy_, CURLINFO_RESPONSE_CODE, &status);
    self->status_ = static_cast<unsigned>(status);
  } else if (line.empty()) {
    self->has_head_ = self->status_ >= 200 && !self->is_followed();
    if (self->has_head_) self->changed_.notify_all();
  } else if (const std::size_t colon = line.find(':'); colon != std::string_view::npos) {
    const std::size_t value = std::min(line.find_first_not_of(" \t", colon + 1), line.size());
    self->headers_.add(std::string(line.substr(0, colon)), std::string(line.substr(value)));
  }
  return size;
}

std::size_t Transfer::on_body(const char* data, std::size_t, std::size_t size, Transfer* self) {
  if (self->arrived_.size() >= read_ahead) {
    self->is_paused_ = true;
    return CURL_WRITEFUNC_PAUSE;
  }
  self->arrived_.append(data, size);
  self->changed_.notify_all();
  return size;
}

ClientError Transfer::error() const {
  std::string text = *error_text_ ? error_text_ : curl_easy_strerror(*result_);
  const auto hide_password = [&](std::string_view user_and_password) {
    hide(text, user_and_password);
    const std::size_t colon = user_and_password.find(':');
    if (colon != std::string_view::npos) hide(text, user_and_password.substr(colon + 1));
  };
  hide_password(user_information(request_.url));
  if (request_.credentials) hide(text, request_.credentials->password);
  if (const auto* proxy = std::get_if<Proxy>(&request_.proxy)) {
    hide_password(user_information(with_scheme(proxy->url)));
    if (proxy->credentials) hide(text, proxy->credentials->password);
  }
  return {ClientError::Kind::transport, std::move(text)};
}

Client::Client(asio::any_io_executor executor) : transfers_(std::make_shared<Transfers>(std::move(executor))) {}

Task<std::expected<std::unique_ptr<Download>, ClientError>> Client::open(Outbound request) {
  auto transfer = std::make_unique<Transfer>(transfers_, std::move(request));
  const auto started = co_await transfer->start();
  if (!started) co_return std::unexpected(started.error());
  co_return std::unique_ptr<Download>(std::move(transfer));
}

Task<std::expected<Answer, ClientError>> Client::fetch(Outbound request, std::size_t body_limit) {
  auto download = co_await open(std::move(request));
  if (!download) co_return std::unexpected(std::move(download.error()));
  Answer answer{(*download)->status(), (*download)->headers(), {}};
  for (;;) {
    const auto more = co_await (*download)->read();
    if (!more) co_return std::unexpected(more.error());
    if (more->empty()) co_return answer;
    if (answer.body.size() + more->size() > body_limit)
      co_return std::unexpected(ClientError{ClientError::Kind::too_large, "the answer is too large"});
    answer.body += *more;
  }
}

}  // namespace http
