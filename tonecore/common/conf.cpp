#include <fmt/format.h>
#include <map>
#include <optional>
#include <syslog.h>

#include "da_conf.h"
#include "tonecore/common/document.h"
#include "tonecore/common/hwid.h"
#include "tonecore/common/lists.h"

namespace tonecore {
namespace {

using jansson_support::Json;

constexpr unsigned all_flags = 63;

struct Level {
  unsigned flag;
  const char* directory;
};
constexpr Level user_level{CONF_USER, "/etc/vereviz/tonecore/conf/hwid"};
constexpr Level levels[]{
    user_level, {CONF_PRODUCT, "/usr/share/tonecore/conf/hwid"}, {CONF_DEFAULTS, "/usr/share/tonecore/conf/defaults"}};
constexpr const char* own_directories[]{"/etc/vereviz/tonecore", "/etc/vereviz/tonecore/conf", user_level.directory,
                                        "/etc/vereviz/tonecore/conf/lib", "/etc/vereviz/tonecore/profiles"};

std::map<std::string, Document> documents;  // by path
bool ignore_writes = false;

// The defaults hold for every product, device, output and input.
std::optional<std::string> path_of(const da_port& port, const Level& level) {
  const bool general = level.flag == CONF_DEFAULTS;
  const std::string* identity = general ? nullptr : hwid();
  if (!general && !identity) return std::nullopt;

  const auto number = [&](int value) { return general ? "" : std::to_string(value); };
  std::string parts;
  if (da_port_has_state(&port, DA_PORT_DEVICE) && !general) parts += 'd' + number(port.device);
  if (da_port_has_state(&port, DA_PORT_OUTPUT)) parts += 'o' + number(port.output);
  if (da_port_has_state(&port, DA_PORT_INPUT)) parts += 'i' + number(port.input);
  if (da_port_has_state(&port, DA_PORT_CHANNEL)) parts += 'c' + std::to_string(port.channel);
  return fmt::format("{}/{}{}{}.json", level.directory, general ? "defaults" : *identity, parts.empty() ? "" : "_",
                     parts);
}

// Null without a HWID.
Document* document_of(const da_port& port, const Level& level) {
  const auto path = path_of(port, level);
  if (!path) return nullptr;
  const auto create = [](const char* directory) { return pk_create_directory(directory, 0755); };
  if (documents.empty() && !std::ranges::all_of(own_directories, create)) {
    syslog(LOG_ERR,
           "Configuration directories could not be created successfully, settings will probably not be saved between "
           "reboots");
  }
  return &documents.try_emplace(*path, *path, level.flag == CONF_USER).first->second;
}

// The port itself comes first.
std::vector<da_port> ports_to_search(const da_port& port, unsigned flags) {
  std::vector ports{port};
  if (!(flags & CONF_WALK_UP)) return ports;
  for (da_port higher; da_port_level_up(&ports.back(), &higher);) ports.push_back(higher);
  if (da_port_has_state(&port, DA_PORT_DEVICE)) ports.push_back(da_port_base());
  return ports;
}

// One read, level by level.
class Search {
 public:
  Search(const da_port& port, const char* key, unsigned flags)
      : ports_(ports_to_search(port, flags)), key_(key), merges_(flags & CONF_MERGE) {}

  // A level that adds nothing to what the earlier ones gave doesn't have the key.
  da_error search(const Level& level) {
    const bool had_value = value_ != nullptr;
    const std::size_t had_members = json_object_size(value_.get());
    unsigned places = 0;
    for (const da_port& port : ports_) {
      const Document* document = document_of(port, level);
      if (!document) return DA_ERROR_INTERNAL;
      json_t* value = document->find(key_);
      if (!value) continue;
      places |= &port == &ports_.front() ? CONF_AT_PORT : CONF_WALK_UP;
      take(value);
      if (is_done()) break;
    }
    if (!places || (had_value && json_object_size(value_.get()) == had_members)) return DA_ERROR_NOT_FOUND;
    found_ |= level.flag | places;
    return DA_OK;
  }

  bool is_done() const { return value_ && !merges_; }
  unsigned found() const { return found_; }
  json_t* hand_out() { return merges_ ? value_.release() : value_.get(); }

 private:
  void take(json_t* value) {
    if (!merges_) {
      value_ = jansson_support::share(value);
      return;
    }
    Json copy(allocated(json_deep_copy(value)));
    if (!value_) {
      value_ = std::move(copy);
    } else if (json_is_object(value_.get()) && json_is_object(value) &&
               json_object_update_missing(value_.get(), copy.get()) != 0) {
      syslog(LOG_WARNING, "Failed to add missing keys for merging configurations");
    }
  }

  const std::vector<da_port> ports_;
  const char* key_;
  const bool merges_;
  Json value_;
  unsigned found_ = 0;
};

bool is_valid_mask(unsigned mask) {
  if (mask > all_flags) syslog(LOG_WARNING, "Invalid flag(s) '0x%.02X' supplied, ignoring request", mask);
  return mask <= all_flags;
}

bool can_change(const unsigned* flags, unsigned mask) {
  if (!flags) syslog(LOG_ERR, "No current flags supplied with flag mask '0x%.02X'", mask);
  return flags && is_valid_mask(mask);
}

bool can_read(const da_port* port, const char* key, json_t** value, unsigned flags) {
  if (flags > all_flags) {
    syslog(LOG_WARNING, "Invalid flags ('0x%.02X') when attempting to read configuration", flags);
  } else if (!port) {
    syslog(LOG_WARNING, "Ignoring reading since port is NULL");
  } else if (!key) {
    syslog(LOG_WARNING, "Ignoring reading key which is NULL");
  } else if (!value) {
    syslog(LOG_WARNING, "Unable to read key '%s' when there's no value supplied", key);
  } else {
    return flags & (CONF_USER | CONF_PRODUCT | CONF_DEFAULTS);
  }
  return false;
}

void free_members(conf_backend& backend) {
  for (char* text : {backend.lib, backend.codec, backend.device}) std::free(text);
}

}  // namespace
}  // namespace tonecore

using namespace tonecore;

da_error conf_read_key_value(const da_port* port, const char* key, json_t** value, unsigned flags, unsigned* found) {
  if (!can_read(port, key, value, flags)) return DA_ERROR_INVALID_ARGUMENT;
  Search search(*port, key, flags);
  da_error last = DA_OK;
  for (const Level& level : levels) {
    if (flags & level.flag && !search.is_done()) last = search.search(level);
  }
  if (!search.found()) return last;
  *value = search.hand_out();
  if (found) *found = search.found();
  return DA_OK;
}

da_error conf_update_key_value(const da_port* port, const char* key, json_t* value) {
  if (ignore_writes) return DA_OK;
  if (!port || !key) {
    syslog(LOG_WARNING, port ? "Ignoring writing key which is NULL" : "Ignoring writing since port is NULL");
    return DA_ERROR_INVALID_ARGUMENT;
  }
  Document* document = document_of(*port, user_level);
  return document ? document->update(key, value) : DA_ERROR_INTERNAL;
}

bool conf_set_ignore_writes(bool ignore) { return std::exchange(ignore_writes, ignore); }

void conf_free() {
  documents.clear();
  forget_hwid();
  dbus_free();
}

bool conf_add_flag(unsigned* flags, unsigned mask) {
  if (!can_change(flags, mask)) return false;
  *flags |= mask;
  return true;
}

bool conf_remove_flag(unsigned* flags, unsigned mask) {
  if (!can_change(flags, mask)) return false;
  *flags &= ~mask;
  return true;
}

bool conf_any_flags_set(unsigned flags, unsigned mask) { return is_valid_mask(mask) && flags & mask; }

da_error conf_util_get_device_backends(const da_port* port, pk_list** backends) {
  if (!port || !backends || !da_port_has_state(port, DA_PORT_DEVICE)) return DA_ERROR_INVALID_ARGUMENT;
  const da_port device = da_port_device(port->device);
  json_t* entries = nullptr;
  if (conf_read_key_value(&device, "backends", &entries, CONF_PRODUCT | CONF_WALK_UP, nullptr)) {
    syslog(LOG_ERR, "Failed to read backends for device %d", port->device);
    return DA_ERROR_INTERNAL;
  }
  OwningList<conf_backend, free_members> list;
  for (std::size_t index = 0; json_t* entry = json_array_get(entries, index); ++index) {
    const char *lib = nullptr, *codec = nullptr, *device_text = nullptr;
    if (json_unpack(entry, "{s?s, s?s, s?s}", "lib", &lib, "codec", &codec, "device", &device_text)) {
      syslog(LOG_ERR, "Failed to extract backend from device %d, skipping", port->device);
    } else if (!lib) {
      syslog(LOG_ERR, "Failed to create or add backend to list for device %d, skipping", port->device);
    } else {
      list.add({copy_text(lib), copy_text(codec), copy_text(device_text)});
    }
  }
  *backends = list.release();
  return DA_OK;
}
