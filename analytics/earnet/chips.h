// Which device of the inference service runs the model on which chip.
#pragma once

#include <string_view>

#include "analytics/earnet/service.h"

namespace analytics::earnet {

inline constexpr char cpu_device[] = "cpu-tflite";

struct Chip {
  std::string_view name;
  const char* device;
  bool wants_flat_input = false;
  const char* better_device = nullptr;  // where it is fitted
};

// Null, after a log line, for an unknown one.
const Chip* find_chip(const char* name);
const char* best_device(const Chip& chip, tivanConnection* connection);

}  // namespace analytics::earnet
