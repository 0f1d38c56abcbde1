// The image of the accessory's application, and the header that lies somewhere in it. Free of state.
#pragma once

#include "dovedez/client/error.h"

namespace dovedez::client::loader {

struct FirmwareHeader {
  std::string version, hwid;
  std::uint32_t start_address;  // in the accessory's flash
  std::uint32_t crc;            // the check value that the image holds
};

Result<FirmwareHeader> parse_firmware_header(std::string_view image);

// The header of an image that can be written. To be asked before an erase: a bad file must not cost the accessory
// the firmware that it has.
Result<FirmwareHeader> check_image(std::string_view image);

}  // namespace dovedez::client::loader
