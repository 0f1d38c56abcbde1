// What the setters and getters have in common: a setting's way out of the store and into it. For one thread at a time.
#pragma once

#include <optional>
#include <vector>

#include "jansson_support/jansson_support.h"
#include "tonecore.h"
#include "tonecore/common/messages.h"

namespace tonecore {

// A record that frees its payload. What a setter was given is only borrowed, and stands in a plain da_api_data.
struct Setting : da_api_data {
  explicit Setting(da_api api) : da_api_data(da_api_data_new(api)) {}
  Setting(const Setting&) = delete;
  ~Setting() { da_api_data_free(this); }

  // What holds for the port.
  da_error load(const da_port* port, unsigned flags = CONF_EVERYWHERE, unsigned* found = nullptr);
  // What will hold once `given` is laid over that.
  da_error load_under(const da_port* port, const da_api_data& given);
};

// A setter's last step: makes what the backend has taken the port's user setting, which the ports below then inherit. A
// failure is only logged.
void store(const da_port* port, const da_api_data& setting);
void store_given_parts(const da_port* port, const da_api_data& setting);

struct UserSetting {
  da_port port;
  jansson_support::Json value;
};
// Deletes the user's setting of the port and of all below it, and gives back what there was.
std::vector<UserSetting> erase(const da_port* port, da_api api);
void put_back(const std::vector<UserSetting>& erased, da_api api);

// Says what was set on a port, unless plain defaults are being applied.
void report(const da_port* port, const char* format, ...) __attribute__((format(printf, 2, 3)));

// The end of a saver.
inline da_error hand_out(jansson_support::Json made, json_t** value) {
  *value = made.release();
  return DA_OK;
}

// A payload's member and its mark, from a part that may be absent.
template <class T>
void take(const std::optional<T>& part, T& member, bool& present) {
  present = part.has_value();
  if (part) member = *part;
}
template <class T>
void take(const T* part, T& member, bool& present) {
  take(part ? std::optional(*part) : std::nullopt, member, present);
}

// Logs the line as an error, for an early return.
da_error fail(da_error code, const char* format, ...) __attribute__((format(printf, 2, 3)));

}  // namespace tonecore
