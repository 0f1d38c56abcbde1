// Runs a function at the end of its scope, also where a cancelled task unwinds.
#pragma once

#include <utility>

namespace base {

template <class F>
class AtEnd {
 public:
  explicit AtEnd(F function) : function_(std::move(function)) {}
  AtEnd(const AtEnd&) = delete;
  ~AtEnd() { function_(); }

 private:
  F function_;
};

}  // namespace base
