// The client of the accessory's bootloader. Its requests run one after the other on the personality's task, until
// jump_to_app hands the link on.
#pragma once

#include "dovedez/client/app.h"

namespace dovedez::client::loader {

struct LoaderLink {
  Runtime& runtime;
  AppClientConfig app;
  std::chrono::microseconds response_timeout;
};

LoaderLink open_link(Runtime& runtime, utils::SerialLink serial,
                     std::optional<std::chrono::milliseconds> poll_period = std::nullopt);

// One attempt at a reset, which brings the accessory into its bootloader from wherever it is.
Task<Result<>> reset_accessory(const LoaderLink& link);

Task<Result<protocol::DeviceInfo>> device_info(const LoaderLink& link);
bool check_hwid(const protocol::DeviceInfo& info);

// Whether the application in the flash is whole, and the image's.
Task<Result<bool>> verify_firmware(const LoaderLink& link, std::string_view image);
Task<Result<>> erase_step(const LoaderLink& link);

struct Upload {
  std::size_t rows_given_up = 0;  // never acknowledged: only a verification can tell whether they were written
};
Task<Result<Upload>> upload_firmware(const LoaderLink& link, std::string_view image);

Task<Result<ClientHandle>> jump_to_app(const LoaderLink& link);
Task<Result<>> jump_to_system_bootloader(const LoaderLink& link);

}  // namespace dovedez::client::loader
