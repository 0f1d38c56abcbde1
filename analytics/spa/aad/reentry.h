// Tells the log when a host lets calls overlap that should not; the call goes on. One lives for the length of a call.
#pragma once

#include "analytics/spa/factory.h"

namespace analytics::spa::aad {

class ReentryWatch {
 public:
  struct Flags {
    std::atomic<bool> processing, format, control;
  };

  // Ends the process when a method was given no object.
  ReentryWatch(Flags* flags, Call call);
  ReentryWatch(const ReentryWatch&) = delete;
  ~ReentryWatch();

 private:
  std::array<std::atomic<bool>*, 2> taken_{};
};

}  // namespace analytics::spa::aad
