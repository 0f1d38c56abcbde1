#include "dovedez/utils/firmware.h"

#include "base/files.h"
#include "dovedez/runtime.h"

namespace dovedez::utils {

std::string firmware_path_or_default(const std::optional<std::string>& path) {
  auto image = base::read_file(path.value_or("/usr/lib/firmware/r2604-app.bin"));
  if (!image)
    stop(path ? "Could not read " + *path : "there should be a zeva firmware installed", image.error().message());
  return std::move(*image);
}

}  // namespace dovedez::utils
