// The HTTP client of the whole system: requests over UNIX sockets and over the network, with proxies, credentials,
// redirects and TLS. No request holds a thread. A client belongs to the loop's thread; any number of its tasks may
// have requests under way. Cancelling the task, or dropping the download, ends the request at once.
//
// Only http and https are spoken, also after redirects. Credentials go to the host they were given for, never to the
// one that a redirect names, and appear in no error text.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "audio_common/task.h"
#include "http/headers.h"

namespace http {

using audio_common::Task;

struct Credentials {  // HTTP Basic
  std::string user, password;
};

struct Proxy {
  std::string url;  // without a scheme it is http
  std::optional<Credentials> credentials;
};
// Whether the URL can serve as a proxy; the error is a text about it.
std::expected<void, std::string> check_proxy(const Proxy& proxy);

struct FromEnvironment {};  // the usual variables: ALL_PROXY, HTTP_PROXY, HTTPS_PROXY, NO_PROXY, upper or lower case
struct NoProxy {};
using ProxyChoice = std::variant<FromEnvironment, NoProxy, Proxy>;

struct Outbound {
  std::string method = "GET";
  std::string url;  // as audio_common::Url writes it; may hold credentials: http://user:password@host/path
  // When set, the connection goes to this UNIX socket, the URL's host is only named in the Host header, what follows
  // it is sent unchanged as the target, and redirects are not followed.
  std::string unix_socket;
  Headers headers;
  std::optional<std::string> body;
  std::optional<Credentials> credentials;
  ProxyChoice proxy;

  std::chrono::milliseconds connect_limit = std::chrono::seconds(30);
  std::chrono::milliseconds total_limit{0};  // from the start to the body's end; zero: none
  std::chrono::seconds stall_limit{0};       // without a single byte, while somebody wants to read; zero: none
};

struct ClientError {
  enum class Kind : std::uint8_t {
    invalid,    // no request could be made of it: URL, proxy, header, target
    transport,  // name, connection, TLS, redirects, time-outs, a broken answer
    too_large,  // more than the caller wants to hold
  };
  Kind kind = Kind::transport;
  std::string text;
};

inline constexpr std::size_t usual_body_limit = std::size_t{32} << 20;

// An answer whose body is still arriving. Reads ahead by a quarter of a megabyte, then the sender has to wait.
class Download {
 public:
  virtual ~Download() = default;
  virtual unsigned status() const = 0;
  virtual const Headers& headers() const = 0;
  // What has arrived since the last call, at least one byte; empty at the body's end.
  virtual Task<std::expected<std::string, ClientError>> read() = 0;

  bool is_success() const { return status() >= 200 && status() <= 299; }
  Task<std::expected<std::string, ClientError>> read_all(std::size_t limit = usual_body_limit);  // what is left
};

class Transfers;  // what libcurl knows of the loop

// Keeps a few connections open for requests to the same server.
class Client {
 public:
  explicit Client(audio_common::asio::any_io_executor executor);

  // Returns when the answer's head is there.
  Task<std::expected<std::unique_ptr<Download>, ClientError>> open(Outbound request);

 private:
  std::shared_ptr<Transfers> transfers_;
};

}  // namespace http
