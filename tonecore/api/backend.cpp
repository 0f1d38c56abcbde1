#include "tonecore/api/backend.h"

#include <cstring>
#include <utility>

#include "da_init.h"
#include "tonecore/common/messages.h"

namespace tonecore {

std::unique_ptr<Backend> Backend::load(const conf_backend& entry, const da_port& device) {
  syslog(LOG_INFO, "Running initialization for backend '%s' (device: '%s')", entry.lib,
         entry.device ? entry.device : "not applicable");
  std::unique_ptr<Backend> backend(new Backend(entry.lib));
  if (backend->open() && backend->verify() && backend->initialize(device, entry.device)) return backend;
  syslog(LOG_ERR, "Failed to initialize backend %s, continuing setup of other backends", entry.lib);
  return nullptr;
}

Backend::~Backend() {
  if (initialized_ && base_table_.deinit) base_table_.deinit();
}

bool Backend::open() {
  const std::string path = "/lib/libtonecore_" + name_ + ".so.0.0";
  library_.reset(dlopen(path.c_str(), RTLD_NOW));
  if (!library_) {
    syslog(LOG_ERR, "Failed to open library at %s with error: %s", path.c_str(), printable(dlerror()));
    return false;
  }
  export_ = reinterpret_cast<decltype(export_)>(dlsym(library_.get(), "da_vtable_export"));
  if (!export_) {
    syslog(LOG_ERR, "Could not resolve vtable_export for path %s with error: %s", path.c_str(), printable(dlerror()));
    return false;
  }
  const da_port base = da_port_base();
  if (export_(&base, &base_table_) == 0) return true;
  syslog(LOG_ERR, "Initialized library but could not resolve base vtable");
  return false;
}

bool Backend::verify() const {
  da_vtable fresh;
  da_init_vtable(&fresh);
  if (!base_table_.magic || std::strcmp(base_table_.magic, fresh.magic)) {
    syslog(LOG_ERR, "Supplied library contains wrong magic, probably outdated");
  } else if (init_is_supported_api(base_table_.api_version) != DA_OK) {
    syslog(LOG_ERR, "Only API version 1 is supported, library '%s' not supported", name_.c_str());
  } else {
    return true;
  }
  syslog(LOG_ERR, "Failed to verify library '%s', check implementation", name_.c_str());
  return false;
}

bool Backend::initialize(const da_port& device, const char* device_text) {
  if (!base_table_.init) {
    syslog(LOG_WARNING, "Library %s has no initialization, ignoring", name_.c_str());
  } else if (const da_error error = base_table_.init(&device, device_text)) {
    syslog(LOG_ERR, "Initialization failed in library %s with error %s", name_.c_str(), error_text(error));
    return false;
  }
  initialized_ = true;
  return true;
}

void Backend::post_init() const {
  if (base_table_.post_init) base_table_.post_init();
}

// The higher port's table tells how many there are of this kind.
bool Backend::has(const da_port& port) {
  da_port higher;
  if (!da_port_level_up(&port, &higher)) return true;
  const da_vtable* table = table_for(higher);
  if (!table) return false;
  if (da_port_has_state(&port, DA_PORT_CHANNEL)) return std::cmp_less(port.channel, table->num_channels);
  return da_port_has_state(&port, DA_PORT_OUTPUT) ? std::cmp_less(port.output, table->num_outputs)
                                                  : std::cmp_less(port.input, table->num_inputs);
}

const da_vtable* Backend::table_for(const da_port& port) {
  const std::array key{port.device, port.output, port.input, port.channel};
  if (const auto known = tables_.find(key); known != tables_.end()) return &known->second;
  if (!has(port)) return nullptr;
  if (da_vtable table{}; export_(&port, &table) == 0) return &tables_.emplace(key, table).first->second;
  syslog(LOG_ERR, "Failed to extract vtable from backend '%s'", name_.c_str());
  return nullptr;
}

}  // namespace tonecore
