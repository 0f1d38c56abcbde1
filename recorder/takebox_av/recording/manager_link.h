// The link to the recording manager, and the messages that go over it. Owned by the program. Any thread may send; what
// arrives is delivered on the main loop.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <pipelink.h>

#include "glib_support/error.h"
#include "glib_support/handles.h"
#include "recorder/takebox_av/buffer/memory_control.h"
#include "recorder/takebox_av/common/trigger.h"
#include "recorder/takebox_av/recording/statistics.h"

namespace recorder {

enum class SetupResult : std::uint32_t { Recording = 1, Failed = 2 };

// Whom the manager commands.
class Commands {
 public:
  virtual void start(std::optional<Trigger> trigger) = 0;
  virtual void set_memory_limits(std::int64_t maximum, std::int64_t warning_limit) = 0;

 protected:
  ~Commands() = default;
};

}  // namespace recorder

struct pipelink_lock_pair {
 public:
  // Stops go straight to the parameters' stop state.
  static glib_support::Result<std::unique_ptr<pipelink_lock_pair>> open(const char* out_fifo, const char* in_fifo,
                                                                        takebox_av_parameters& parameters,
                                                                        recorder::Commands& commands);

  glib_support::Result<> send(recorder::SetupResult result);
  glib_support::Result<> send(const recorder::MemoryStatus& status);
  glib_support::Result<> send(const recorder::Statistics& statistics);

 private:
  static void close(pipelink* handle);

  pipelink_lock_pair(takebox_av_parameters& parameters, recorder::Commands& commands)
      : parameters_(parameters), commands_(commands) {}
  glib_support::Result<> write(int type, GVariant* floating);
  void receive(int type, glib_support::Variant payload, const GError* error);

  takebox_av_parameters& parameters_;
  recorder::Commands& commands_;
  std::mutex lock_;  // makes each write a whole message
  base::Owned<pipelink, close> handle_;
};

namespace recorder {
using ManagerLink = pipelink_lock_pair;
}
