// One method call on the D-Bus system bus, over a connection of its own. Blocks until the reply or
// the time-out: call it on the blocking pool. Whatever the bus does costs this call, never the process.
//
//   const BusCall call{"com.dizo.Storage", "/com/dizo/Storage", "com.dizo.Storage", "ReleaseStorage",
//                      {"SD_DISK", "trackvault", "trackvault"}, 10s};
//   const auto reply = co_await blocking([&] { return call_system_bus(call); });
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <string>
#include <variant>
#include <vector>

namespace audio_common {

class BusValue
    : public std::variant<std::string, bool, std::int32_t, std::uint32_t, std::int64_t, std::uint64_t, double> {
 public:
  using variant::variant;
  BusValue(const char* text) : variant(std::string(text)) {}
};

struct BusCall {
  std::string destination, path, interface, method;
  std::vector<BusValue> arguments;
  std::chrono::milliseconds timeout{25'000};
};

struct BusError {
  enum class Kind : std::uint8_t {
    connection,  // the bus can't be reached
    call,        // an error reply, or none in time
    reply,       // the reply has another form than expected
  } kind;
  std::string name;  // "org.freedesktop.DBus.Error.NoReply"
  std::string text;
};

// The reply's arguments; those of other types than BusValue's are an error of the kind `reply`.
std::expected<std::vector<BusValue>, BusError> call_system_bus(const BusCall& call);
// For methods that answer one text.
std::expected<std::string, BusError> call_system_bus_for_text(const BusCall& call);

}  // namespace audio_common
