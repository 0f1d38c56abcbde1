#include "http/client.h"

#include "http/curl_request.h"
#include "http/transfers.h"

namespace http {

namespace {

constexpr std::size_t read_ahead = std::size_t{256} << 10;
constexpr std::size_t most_trailers = std::size_t{64} << 10;

// One request and its answer. Everything ends with the object.
class Transfer final : public Download {
 public:
  Transfer(std::shared_ptr<Transfers> transfers, Outbound request)
      : transfers_(std::move(transfers)), request_(std::move(request)), changed_(transfers_->executor()) {}
  ~Transfer() override {
    if (is_started_) transfers_->remove(request_.handle());
  }

  // Returns at the end of the answer's head.
  Task<std::expected<void, ClientError>> start() {
    if (auto fault = request_.prepare())
      co_return std::unexpected(ClientError{ClientError::Kind::invalid, std::move(*fault)});
    request_.set(CURLOPT_HEADERFUNCTION, &Transfer::on_head_line);
    request_.set(CURLOPT_HEADERDATA, this);
    request_.set(CURLOPT_WRITEFUNCTION, &Transfer::on_body);
    request_.set(CURLOPT_WRITEDATA, this);
    transfers_->add(request_.handle(), &ended_);
    is_started_ = true;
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
    if (std::exchange(is_paused_, false)) curl_easy_pause(request_.handle(), CURLPAUSE_CONT);
    co_return taken;
  }

 private:
  static std::size_t on_head_line(const char* data, std::size_t, std::size_t size, Transfer* self);
  static std::size_t on_body(const char* data, std::size_t, std::size_t size, Transfer* self);

  bool is_redirected() const {
    return request_.follows_redirects() && status_ >= 300 && status_ < 400 && headers_.find("location");
  }
  ClientError error() const { return {ClientError::Kind::transport, request_.error_text(*result_)}; }

  std::shared_ptr<Transfers> transfers_;
  CurlRequest request_;
  Transfers::Ended ended_ = [this](CURLcode result) {
    result_ = result;
    changed_.notify_all();
  };
  bool is_started_ = false;

  unsigned status_ = 0;
  Headers headers_;
  bool has_head_ = false;
  std::size_t trailers_ = 0;
  std::string arrived_;
  bool is_paused_ = false;  // libcurl holds back what has no room
  std::optional<CURLcode> result_;
  audio_common::Wakeup changed_;
};

std::size_t Transfer::on_head_line(const char* data, std::size_t, std::size_t size, Transfer* self) {
  // Fields behind a chunked body mean nothing to us, but libcurl keeps them.
  if (self->has_head_) return (self->trailers_ += size) > most_trailers ? 0 : size;
  std::string_view line(data, size);
  line = line.substr(0, line.find_first_of("\r\n"));
  if (line.starts_with("HTTP/") || line.starts_with("ICY ")) {
    long status = 0;
    curl_easy_getinfo(self->request_.handle(), CURLINFO_RESPONSE_CODE, &status);
    self->status_ = static_cast<unsigned>(status);
    self->headers_.clear();
  } else if (line.empty()) {
    self->has_head_ = self->status_ >= 200 && !self->is_redirected();
    if (self->has_head_) self->changed_.notify_all();
  } else {
    self->headers_.add_line(line);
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

}  // namespace

Task<std::expected<std::string, ClientError>> Download::read_all(std::size_t limit) {
  std::string body;
  for (;;) {
    const auto more = co_await read();
    if (!more) co_return std::unexpected(more.error());
    if (more->empty()) co_return body;
    if (body.size() + more->size() > limit)
      co_return std::unexpected(ClientError{ClientError::Kind::too_large, "the answer is too large"});
    body += *more;
  }
}

Client::Client(audio_common::asio::any_io_executor executor)
    : transfers_(std::make_shared<Transfers>(std::move(executor))) {}

Task<std::expected<std::unique_ptr<Download>, ClientError>> Client::open(Outbound request) {
  auto transfer = std::make_unique<Transfer>(transfers_, std::move(request));
  const auto started = co_await transfer->start();
  if (!started) co_return std::unexpected(started.error());
  co_return std::unique_ptr<Download>(std::move(transfer));
}

}  // namespace http
