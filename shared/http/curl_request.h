// A request as libcurl is told of it. Owned by its transfer; what libcurl points to lives as long as this.
#pragma once

#include <curl/curl.h>
#include <memory>
#include <optional>
#include <string>

#include "base/owned.h"
#include "http/client.h"

namespace http {

class CurlRequest {
 public:
  explicit CurlRequest(Outbound request);
  CurlRequest(const CurlRequest&) = delete;

  // To be called once, first. The result is a text about what no request can be made of.
  std::optional<std::string> prepare();

  CURL* handle() const { return easy_.get(); }
  bool follows_redirects() const { return request_.unix_socket.empty(); }
  std::string error_text(CURLcode fault) const;  // without passwords

  template <class Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(handle(), option, value);
  }

 private:
  using List = base::Owned<curl_slist, curl_slist_free_all>;
  static void append(List& list, const std::string& text);

  std::optional<std::string> set_target();
  std::optional<std::string> set_headers();
  std::optional<std::string> set_proxy();
  void set_method();
  void set_limits();
  void set_authorities();

  Outbound request_;
  List header_lines_, other_status_lines_;
  char error_text_[CURL_ERROR_SIZE] = "";
  base::Owned<CURL, curl_easy_cleanup> easy_;  // ends before what its options point to
};

}  // namespace http
