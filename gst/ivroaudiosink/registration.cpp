#include "gst/ivroaudiosink/registration.h"

#include "base/c_function.h"
#include "glib_support/bus.h"
#include "jansson_support/jansson_support.h"

namespace gst::ivroaudiosink {

Registration::Registration()
    : cancellable_(g_cancellable_new()),
      pool_(g_thread_pool_new(base::c_callback<&Registration::work>, this, 1, false, nullptr)) {}

std::optional<std::string> Registration::name() {
  const std::lock_guard lock(mutex_);
  return name_;
}

void Registration::set_name(std::optional<std::string> name) {
  const std::lock_guard lock(mutex_);
  if (name == name_) return;
  name_ = std::move(name);
  device_.reset();
  if (name_) push({*name_, true});
}

std::optional<std::string> Registration::wait_for_device(std::chrono::seconds time) {
  std::unique_lock lock(mutex_);
  if (name_ && jobs_ == 0) push({*name_, true});
  if (device_)
    answered_.wait_for(lock, std::chrono::milliseconds(500), [&] { return jobs_ == 0; });
  else if (name_)
    answered_.wait_for(lock, time, [&] { return device_.has_value(); });
  return device_;
}

void Registration::end(bool unregister) {
  g_cancellable_cancel(cancellable_.get());
  if (const std::lock_guard lock(mutex_); name_ && unregister) push({*name_, false});
  pool_.reset();
}

void Registration::push(Job job) {
  if (!pool_) return;
  ++jobs_;
  // Where no thread can be made, the job stays in the pool for the next one.
  g_thread_pool_push(pool_.get(), new Job(std::move(job)), nullptr);
}

void Registration::work(void* given) {
  const std::unique_ptr<Job> job(static_cast<Job*>(given));
  std::optional<std::string> device = call(*job);
  const std::lock_guard lock(mutex_);
  --jobs_;
  if (device && name_ == job->name) device_ = std::move(device);  // it counts for the name that it was asked for
  answered_.notify_all();
}

std::optional<std::string> Registration::call(const Job& job) {
  glib_support::Method method{"com.dizo.MixDesk", "/com/dizo/MixDesk", "com.dizo.MixDesk.Application", "Unregister"};
  if (job.registers) {
    method.name = "Register";
    method.timeout = std::chrono::seconds(60);
    method.cancellable = cancellable_.get();
  }
  const auto bus = glib_support::private_bus(G_BUS_TYPE_SYSTEM, method.cancellable);
  if (!bus) return std::nullopt;
  const std::string request = jansson_support::dump(jansson_support::object("Name", job.name).get());
  const auto reply = glib_support::call<std::string>(bus->get(), method, request);
  const auto answer = jansson_support::parse(reply.value_or(""));
  return answer ? jansson_support::member<std::string>(answer->get(), "SinkAlsaDevice") : std::nullopt;
}

}  // namespace gst::ivroaudiosink
