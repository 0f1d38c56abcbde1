// A GError as a value.
//
//   ErrorOut error;
//   if (!g_key_file_load_from_file(file, path, G_KEY_FILE_NONE, error)) return error.take();
#pragma once

#include <expected>
#include <glib.h>
#include <string>

namespace glib_support {

struct Error {
  GQuark domain = 0;
  int code = 0;
  std::string message;

  bool is(GQuark other_domain, int other_code) const { return domain == other_domain && code == other_code; }
};

template <class T = void>
using Result = std::expected<T, Error>;

// The error parameter of one call.
class ErrorOut {
 public:
  ErrorOut() = default;
  ErrorOut(const ErrorOut&) = delete;
  ~ErrorOut() { g_clear_error(&error_); }

  operator GError**() {
    g_clear_error(&error_);
    return &error_;
  }
  bool failed() const { return error_; }
  const char* message() const { return error_ ? error_->message : ""; }
  std::unexpected<Error> take() const {
    return std::unexpected(error_ ? Error{error_->domain, error_->code, error_->message} : Error{});
  }

 private:
  GError* error_ = nullptr;
};

}  // namespace glib_support
