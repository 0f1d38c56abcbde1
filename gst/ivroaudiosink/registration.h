// A name at the audio routing service, and the ALSA device that belongs to it. The calls are made in order on a thread
// of their own; a failed one is not logged. Any thread may call.
#pragma once

#include <chrono>
#include <condition_variable>
#include <gio/gio.h>
#include <mutex>
#include <optional>
#include <string>

#include "glib_support/handles.h"

namespace gst::ivroaudiosink {

class Registration {
 public:
  Registration();

  std::optional<std::string> name();
  // Another name forgets the device, and is registered.
  void set_name(std::optional<std::string> name);
  // None without a name, or when no answer has come in time. Registers once more: that may have failed, and a service
  // that has restarted knows no name, and may give another device. Where it says nothing, the known one soon serves.
  std::optional<std::string> wait_for_device(std::chrono::seconds time);

  // Gives up a registration that is under way, and waits for the unregistration, if one is wanted.
  void end(bool unregister);

 private:
  struct Job {
    std::string name;
    bool registers;
  };
  static void end_pool(GThreadPool* pool) { g_thread_pool_free(pool, false, true); }
  void push(Job job);
  void work(void* job);
  std::optional<std::string> call(const Job& job);  // the device, if one is answered

  std::mutex mutex_;
  std::condition_variable answered_;
  std::optional<std::string> name_, device_;
  unsigned jobs_ = 0;  // in the pool, or being done
  const glib_support::Object<GCancellable> cancellable_;
  base::Owned<GThreadPool, end_pool> pool_;
};

}  // namespace gst::ivroaudiosink
