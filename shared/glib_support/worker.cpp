#include "glib_support/worker.h"

#include <utility>

#include "base/c_function.h"
#include "glib_support/log.h"

namespace glib_support {

Result<> Worker::run(const char* name, Function work, Function done) {
  if (busy()) log_fatal("The worker '{}' is started while it is busy", name);
  work_ = std::move(work);
  done_ = std::move(done);
  ErrorOut error;
  thread_ = g_thread_try_new(name, base::c_function<&Worker::on_thread>, this, error);
  if (!thread_) return error.take();
  return {};
}

void* Worker::on_thread() {
  work_();
  report_ = soon([this] {
    Function done = std::move(done_);
    abandon();
    done();
  });
  return nullptr;
}

void Worker::abandon() {
  if (thread_) g_thread_join(std::exchange(thread_, nullptr));
  report_ = {};
  work_ = nullptr;
  done_ = nullptr;
}

}  // namespace glib_support
