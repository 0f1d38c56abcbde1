#include "analytics/earnet/chips.h"

#include <algorithm>

namespace analytics::earnet {

namespace {

constexpr Chip chips[] = {
    {"Ambarella CV25", "ambarella-cvflow"},
    {"Dizo Nubrel-9", "n9-dlpu-native", true},
    {"Dizo Nubrel-8", "dizo-n8-dlpu-native"},
    {"Dizo Nubrel-7", "dizo-n7-gpu-tflite", false, "google-edge-tpu-tflite"},
    {"i.MX8MN", cpu_device},
    {"i.MX8MM", cpu_device},
    {"Ambarella S6Lm", cpu_device},
    {"Mediatek MT8139", "mt-dlpu-native"},
};

bool has_device(tivanConnection* connection, std::string_view wanted) {
  ErrorOut error;
  size_t count = 0;
  const tivanDevice* const* devices = tivanListDevices(connection, &count, error);
  if (!devices) return fail("Could not list devices");
  for (size_t i = 0; i < count; ++i) {
    const char* name = tivanGetDeviceName(devices[i], error);
    if (!name) return fail("Could not retrieve device %zu name", i);
    if (name == wanted) return true;
  }
  return false;
}

}  // namespace

const Chip* find_chip(const char* name) {
  if (!name) name = "";
  const Chip* chip = std::ranges::find(chips, name, &Chip::name);
  if (chip != std::end(chips)) return chip;
  fail("Add support for chip %s", name);
  return nullptr;
}

const char* best_device(const Chip& chip, tivanConnection* connection) {
  return chip.better_device && has_device(connection, chip.better_device) ? chip.better_device : chip.device;
}

}  // namespace analytics::earnet
