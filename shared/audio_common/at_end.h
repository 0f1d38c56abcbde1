// Runs a function at the end of its scope, also where a cancelled task unwinds.
#pragma once

#include <utility>

namespace audio_common {

template <class F>
class AtEnd {
 public:
  explicit AtEnd(F function) : function_(std::move(function)) {}
  AtEnd(const AtEnd&) = delete;
  ~AtEnd() { function_(); }

 private:
  F function_;
};

}  // namespace audio_common
