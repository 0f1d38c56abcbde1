#include "tonecore/api/tables.h"

#include <climits>

#include "da_init.h"
#include "da_settings.h"
#include "jansson_support/jansson_support.h"
#include "tonecore/api/apis.h"
#include "tonecore/api/backend.h"
#include "tonecore/common/lists.h"
#include "tonecore/common/messages.h"

namespace tonecore {
namespace {

using Backends = std::vector<std::unique_ptr<Backend>>;

// Not destroyed at the process's end, when the backends' own static objects are gone already.
auto& devices = *new std::map<int, Backends>;
// While a backend gets its defaults, it is the only one.
const Backend* current_backend = nullptr;

void read_hwid_from_bus() {
  [[maybe_unused]] static const bool once = (conf_set_hwid_read_type(CONF_HWID_FROM_DBUS), true);
}

da_error load_device(int index) {
  syslog(LOG_INFO, "Initializing device %d", index);
  const da_port port = da_port_device(index);
  List entries;
  if (const da_error error = conf_util_get_device_backends(&port, base::out(entries))) {
    syslog(LOG_ERR, "Failed to fetch device %d backends for initialization", index);
    syslog(LOG_ERR, "Failed to initialize device %d: %s", index, error_text(error));
    return error;
  }
  Backends& backends = devices[index];  // known from here on, since applying settings asks for its tables
  for (const auto& entry : elements<conf_backend>(entries.get())) {
    auto backend = Backend::load(entry.value, port);
    if (!backend) continue;
    current_backend = backends.emplace_back(std::move(backend)).get();
    if (defaults_load(&port, DEFAULTS_DEFAULT, entry.value.lib)) {
      syslog(LOG_WARNING, "Failed to apply default API settings for backend '%s'", entry.value.lib);
    }
    current_backend = nullptr;
  }
  if (defaults_load(&port, DEFAULTS_NON_DEFAULT, nullptr)) {
    syslog(LOG_WARNING, "Loading non-default settings for device %d failed, continuing", index);
  }
  for (const auto& backend : backends) backend->post_init();
  return DA_OK;
}

// What the port's "api" entry says of one API; empty where it says nothing.
struct Status {
  std::optional<std::string> status, backend;
};

Result<Status> status_of(const da_port* port, da_api api) {
  if (!port || !is_api(api)) return std::unexpected(DA_ERROR_INVALID_ARGUMENT);
  read_hwid_from_bus();
  jansson_support::Json all;
  const da_error error = conf_read_key_value(port, "api", base::out(all), CONF_EVERYWHERE | CONF_MERGE, nullptr);
  json_t* entry = json_object_get(all.get(), da_strapi_key(api));
  const char *status = json_string_value(entry), *backend = nullptr;
  if ((error && error != DA_ERROR_NOT_FOUND) ||
      (entry && !status && json_unpack(entry, "{s?s, s?s}", "status", &status, "backend", &backend))) {
    syslog(LOG_ERR, "Failed to get API configuration status for '%s'", da_strapi(api));
    return std::unexpected(DA_ERROR_INTERNAL);
  }
  const auto copy = [](const char* text) { return text ? std::optional<std::string>(text) : std::nullopt; };
  return Status{copy(status), copy(backend)};
}

da_error hand_out(const Result<Tables>& tables, pk_list** result) {
  if (!tables) return tables.error();
  List list = new_list();
  for (const da_vtable* table : *tables) {
    if (!pk_list_add(list.get(), const_cast<da_vtable*>(table))) return DA_ERROR_INTERNAL;
  }
  *result = list.release();
  return DA_OK;
}

}  // namespace

void unload_devices() { devices.clear(); }

Result<Tables> all_tables(const da_port* port) {
  if (!port) return std::unexpected(DA_ERROR_INVALID_ARGUMENT);
  if (!devices.contains(port->device)) {
    std::size_t count = 0;
    da_error error = init_get_number_of_devices(&count);
    if (!error && (port->device < 0 || std::cmp_greater_equal(port->device, count))) error = DA_ERROR_NO_SUCH_PORT;
    if (error) syslog(LOG_WARNING, "Ignoring call for device '%d': '%s'", port->device, error_text(error));
    if (!error) error = load_device(port->device);
    if (error) return std::unexpected(error);
  }
  Tables tables;
  for (const auto& backend : devices[port->device]) {
    if (current_backend && backend->name() != current_backend->name()) continue;
    if (const da_vtable* table = backend->table_for(*port)) tables.push_back(table);
  }
  return tables;
}

Result<Tables> tables_for(const da_port* port, da_api api, std::size_t most) {
  const auto all = all_tables(port);
  if (!all) return all;
  Tables tables;
  for (const da_vtable* table : *all) {
    if (tables.size() < most && init_is_supported_feature(api, table) == DA_OK &&
        (current_backend || init_is_feature_available(port, table, api) == DA_OK)) {
      tables.push_back(table);
    }
  }
  if (tables.empty()) return std::unexpected(DA_ERROR_NOT_SUPPORTED);
  return tables;
}

Result<const da_vtable*> table_for(const da_port* port, da_api api) {
  const auto tables = tables_for(port, api, 1);
  if (!tables) return std::unexpected(tables.error());
  return tables->front();
}

Result<da_vtable> merged_table(const da_port* port, da_api api) {
  const auto tables = tables_for(port, api);
  if (!tables) return std::unexpected(tables.error());
  da_vtable merged = *tables->front();
  if (const auto fill_gaps = row_of(api).fill_gaps) {
    for (const da_vtable* later : *tables | std::views::drop(1)) fill_gaps(merged, *later);
  }
  return merged;
}

Result<Counts> counts_of(const da_port* port) {
  const auto tables = all_tables(port);
  if (!tables) return std::unexpected(DA_ERROR_INTERNAL);
  Counts counts;
  for (const da_vtable* table : *tables) {
    counts.outputs = std::max(counts.outputs, static_cast<int>(table->num_outputs));
    counts.inputs = std::max(counts.inputs, static_cast<int>(table->num_inputs));
    counts.channels = std::max(counts.channels, static_cast<int>(table->num_channels));
  }
  return counts;
}

Result<std::vector<da_port>> ports_below(const da_port& port) {
  std::vector<da_port> below;
  if (da_port_has_state(&port, DA_PORT_CHANNEL) || !da_port_has_state(&port, DA_PORT_DEVICE)) return below;
  const auto counts = counts_of(&port);
  if (!counts) return std::unexpected(counts.error());
  if (da_port_has_state(&port, DA_PORT_IO)) {
    for (int channel = 0; channel < counts->channels; ++channel) below.emplace_back(port).channel = channel;
  } else {
    for (int input = 0; input < counts->inputs; ++input) below.push_back(da_port_device_input(port.device, input));
    for (int output = 0; output < counts->outputs; ++output)
      below.push_back(da_port_device_output(port.device, output));
  }
  return below;
}

}  // namespace tonecore

using namespace tonecore;

da_error init_get_number_of_devices(size_t* count) {
  if (!count) return DA_ERROR_INVALID_ARGUMENT;
  read_hwid_from_bus();
  const da_port base = da_port_base();
  json_t* value = nullptr;
  const da_error error = conf_read_key_value(&base, "devices", &value, CONF_PRODUCT, nullptr);
  if (error && error != DA_ERROR_NOT_FOUND) return DA_ERROR_INTERNAL;
  const json_int_t number = value ? json_integer_value(value) : 1;
  if (number < 0 || number > INT_MAX) {
    syslog(LOG_ERR, "Invalid number of devices (%lld) specified for the product, please fix the configuration", number);
    return DA_ERROR_INTERNAL;
  }
  *count = number;
  return DA_OK;
}

da_error init_get_number_of_ports(const da_port* port, int* outputs, int* inputs, int* channels) {
  if (!port || !outputs || !inputs || !channels) return DA_ERROR_INVALID_ARGUMENT;
  const auto counts = counts_of(port);
  if (!counts) return counts.error();
  *outputs = counts->outputs;
  *inputs = counts->inputs;
  *channels = counts->channels;
  return DA_OK;
}

da_error init_get_all_vtables(const da_port* port, pk_list** tables) {
  return tables ? hand_out(all_tables(port), tables) : DA_ERROR_INVALID_ARGUMENT;
}

da_error init_get_supported_vtables(const da_port* port, da_api api, pk_list** tables, int max_count) {
  if (!tables) return DA_ERROR_INVALID_ARGUMENT;
  return hand_out(tables_for(port, api, max_count < 0 ? SIZE_MAX : max_count), tables);
}

da_error init_get_supported_vtable(const da_port* port, da_api api, const da_vtable** table) {
  if (!table) return DA_ERROR_INVALID_ARGUMENT;
  const auto first = table_for(port, api);
  if (!first) return first.error();
  *table = *first;
  return DA_OK;
}

da_error init_is_supported_api(uint32_t version) { return version == DA_API_VERSION ? DA_OK : DA_ERROR_NOT_SUPPORTED; }

da_error init_is_supported_feature(da_api api, const da_vtable* table) {
  if (!table || !is_api(api)) return DA_ERROR_INVALID_ARGUMENT;
  return row_of(api).is_offered(*table) ? DA_OK : DA_ERROR_NOT_SUPPORTED;
}

da_error init_is_feature_available(const da_port* port, const da_vtable* table, da_api api) {
  if (!table) return DA_ERROR_INVALID_ARGUMENT;
  const auto entry = status_of(port, api);
  if (!entry) return entry.error();
  return !entry->backend || (table->name && entry->backend == table->name) ? DA_OK : DA_ERROR_NOT_SUPPORTED;
}

da_error init_is_feature_enabled(da_api api, const da_port* port) {
  const auto entry = status_of(port, api);
  if (!entry) return entry.error();
  if (!entry->status || entry->status == "enabled") return DA_OK;
  if (entry->status == "disabled") return DA_ERROR_NOT_SUPPORTED;
  syslog(LOG_WARNING, "API %s is marked as '%s', it should either be '%s' or '%s", da_strapi_key(api),
         entry->status->c_str(), "enabled", "disabled");
  return DA_ERROR_INTERNAL;
}
