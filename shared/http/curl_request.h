// A request as libcurl is told of it. Owned by its transfer; what libcurl points to lives as long as this.
#pragma once

#include <curl/curl.h>
#include <memory>
#include <optional>
#include <string>

#include "http/client.h"

namespace http {

class CurlRequest {
 public:
  explicit CurlRequest(Outbound request);
  CurlRequest(const CurlRequest&) = delete;
  ~CurlRequest() { curl_easy_cleanup(easy_); }

  // To be called once, first. The result is a text about what no request can be made of.
  std::optional<std::string> prepare();

  CURL* handle() const { return easy_; }
  bool follows_redirects() const { return request_.unix_socket.empty(); }
  std::string error_text(CURLcode fault) const;  // without passwords

  template <class Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(easy_, option, value);
  }

 private:
  struct ListDeleter {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
  };
  using List = std::unique_ptr<curl_slist, ListDeleter>;
  static void append(List& list, const std::string& text);

  std::optional<std::string> set_target();
  std::optional<std::string> set_headers();
  std::optional<std::string> set_proxy();
  void set_method();
  void set_limits();
  void set_authorities();

  Outbound request_;
  CURL* easy_;
  List header_lines_, other_status_lines_;
  char error_text_[CURL_ERROR_SIZE] = "";
};

}  // namespace http
