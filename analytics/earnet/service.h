// The inference service's things as values that let go of them by themselves.
#pragma once

#include <tivan.h>

#include "analytics/common/failure.h"
#include "base/owned.h"

namespace analytics::earnet {

// The error parameter of one call.
class ErrorOut {
 public:
  ErrorOut() = default;
  ErrorOut(const ErrorOut&) = delete;
  ~ErrorOut() { tivanClearError(&error_); }

  operator tivanError**() {
    tivanClearError(&error_);
    return &error_;
  }
  int code() const { return error_ ? error_->code : 0; }
  const char* message() const { return error_ ? error_->message : ""; }

 private:
  tivanError* error_ = nullptr;
};

inline void disconnect(tivanConnection* connection) { tivanDisconnect(&connection, ErrorOut()); }
inline void destroy_model(tivanModel* model) { tivanDestroyModel(&model); }
inline void destroy_job(tivanJobRequest* job) { tivanDestroyJobRequest(&job); }

using Connection = base::Owned<tivanConnection, disconnect>;
using Model = base::Owned<tivanModel, destroy_model>;
using JobRequest = base::Owned<tivanJobRequest, destroy_job>;

}  // namespace analytics::earnet
