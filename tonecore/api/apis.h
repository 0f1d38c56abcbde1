// The one table of what the library does with each of the 24 APIs. Constant.
#pragma once

#include "tonecore.h"

namespace tonecore {

struct Api {
  // Whether a backend's table has what the API needs.
  bool (*is_offered)(const da_vtable&);
  // Its stored setting: to and from JSON, into its setter, and the end of what the payload owns.
  api_conf_saver* save;
  api_conf_loader* load;
  da_error (*apply)(const da_port*, const da_api_data&);
  void (*release)(da_api_data&);
  // Its part of a port's capabilities: filled in, and written to the log.
  void (*describe)(const da_vtable&, da_capabilities&);
  void (*print)(const da_capabilities&);
  // Where several backends share its work: takes from a later one what the earlier ones lack.
  void (*fill_gaps)(da_vtable&, const da_vtable& later);
};

inline bool is_api(da_api api) { return api >= 0 && api < DA_API_COUNT; }

// `api` must be one. All members but the first may be null.
const Api& row_of(da_api api);

// For messages.
inline const char* name_of(da_api api) {
  return api == DA_API_ALL ? "all APIs" : is_api(api) ? da_strapi(api) : "none";
}

}  // namespace tonecore
