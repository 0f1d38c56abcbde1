#include "da_init.h"
#include "tonecore/api/apis.h"
#include "tonecore/api/capability_lines.h"
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"

using namespace tonecore;

namespace {

enum class Disabled { LeftOut, Shown };

da_error describe(const da_port* port, da_capabilities& capabilities, Disabled disabled) {
  const auto counts = counts_of(port);
  if (!counts) {
    syslog(LOG_ERR, "Failed to retrieve the number of available ports%s", on(port).c_str());
    return DA_ERROR_INTERNAL;
  }
  capabilities.outputs = counts->outputs;
  capabilities.inputs = counts->inputs;
  capabilities.channels = counts->channels;
  for (da_api api = 0; api < DA_API_COUNT; ++api) {
    const auto table = merged_table(port, api);
    if (!table) continue;
    const Api& row = row_of(api);
    capabilities.supported[api] =
        row.is_offered(*table) && (disabled == Disabled::Shown || init_is_feature_enabled(api, port) == DA_OK);
    if (capabilities.supported[api] && row.describe) row.describe(*table, capabilities);
  }
  return DA_OK;
}

}  // namespace

da_error da_api_handshake(const da_port* port, da_capabilities* capabilities) {
  if (!port || !capabilities) return DA_ERROR_INVALID_ARGUMENT;
  if (!da_port_has_state(port, DA_PORT_DEVICE)) return init_get_number_of_devices(&capabilities->devices);
  if (const da_error error = init_is_supported_api(capabilities->api_version)) return error;
  return describe(port, *capabilities, Disabled::LeftOut);
}

da_error da_print_debug_1(const da_port* port) {
  const auto tables = tables_for(port, DA_API_PRINT_DEBUG);
  if (!tables) return tables.error();
  if (da_capabilities capabilities{}; describe(port, capabilities, Disabled::Shown) == DA_OK) {
    report(port, "Handshake capabilities for API '%d'", DA_API_VERSION);
    for (da_api api = 0; api < DA_API_COUNT; ++api) {
      print_choice("", da_strapi(api), capabilities.supported[api]);
      if (capabilities.supported[api] && row_of(api).print) row_of(api).print(capabilities);
    }
  }
  for (const da_vtable* table : *tables) table->print_debug(port);
  return DA_OK;
}
