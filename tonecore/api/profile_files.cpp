// The enhancements and sound profiles that there are: their files, and the lists that are made of them.
#include <functional>
#include <span>

#include "base/files.h"
#include "da_eq.h"
#include "tonecore/api/setting.h"
#include "tonecore/common/lists.h"

using namespace tonecore;
using namespace jansson_support;

namespace {

constexpr const char* enhancements_folder = "/usr/share/tonecore/enhancements";
constexpr const char* pre_installed_folder = "/usr/share/tonecore/profiles";
constexpr const char* custom_folder = "/etc/vereviz/tonecore/profiles";

void free_enhancement(sp_enhancement& enhancement) {
  std::free(enhancement.name);
  std::free(enhancement.description);
}

void free_profile(sp_sound_profile& profile) {
  std::free(profile.name);
  std::free(profile.bands);
}

std::optional<OwningList<sp_enhancement, free_enhancement>> enhancements;
std::optional<OwningList<sp_sound_profile, free_profile>> profiles;  // they borrow the enhancements' texts

struct Tally {
  std::size_t files = 0, taken = 0;
};

// `take` gets a file's name and its content, which is null where it can't be read. Nothing without the folder.
std::optional<Tally> read_folder(const char* folder, const std::function<bool(const char*, json_t*)>& take) {
  List names;
  if (!pk_get_files_in_folder(folder, ".json", base::out(names))) return std::nullopt;
  Tally tally;
  for (const auto& name : elements<char>(names.get())) {
    const std::string path = std::string(folder) + '/' + &name.value;
    const auto content = parse_file(path);
    if (!content && json_error_code(&content.error()) != json_error_cannot_open_file) {
      syslog(LOG_WARNING, "Failed to open JSON at '%s' (error: '%s')", path.c_str(), content.error().text);
    }
    ++tally.files;
    tally.taken += take(&name.value, content ? content->get() : nullptr);
  }
  return tally;
}

bool take_enhancement(const char* file, json_t* content) {
  const char *name = nullptr, *description = nullptr;
  if (!content) {
    syslog(LOG_ERR, "Failed to load enhancement from '%s'", file);
  } else if (json_unpack(content, "{s:s, s:s}", "name", &name, "description", &description)) {
    syslog(LOG_ERR, "Failed to unpack enhancement from '%s'", file);
  } else if (!enhancements->add(name, {copy_text(name), copy_text(description)})) {
    syslog(LOG_ERR, "Failed to add enhancement '%s' to list", name);
  } else {
    return true;
  }
  return false;
}

const sp_enhancement* find_enhancement(const char* name) {
  pk_list* all = nullptr;
  sp_get_enhancements(&all);
  return find<sp_enhancement>(all, name);
}

const sp_sound_profile* find_profile(const char* name) {
  pk_list* all = nullptr;
  sp_get_sound_profiles(&all);
  return find<sp_sound_profile>(all, name);
}

bool list_profile(const char* name, const char* enhancement_name, std::span<const da_eq_band> bands,
                  bool pre_installed) {
  const sp_enhancement* enhancement = find_enhancement(enhancement_name);
  if (!enhancement) {
    syslog(LOG_ERR, "Failed to find enhancement '%s' while adding sound profile '%s'", enhancement_name, name);
    return false;
  }
  if (profiles->add(name, {copy_text(name), *enhancement, copy_array(bands), bands.size(), pre_installed})) return true;
  syslog(LOG_ERR, "Failed to add sound profile '%s' to list of sound profiles", name);
  return false;
}

bool take_profile(const char* folder, const char* file, json_t* content) {
  const char *name = nullptr, *enhancement = nullptr;
  json_t* eq = nullptr;
  base::Allocated<da_eq_band> bands;
  std::size_t count = 0;
  if (!content) {
    syslog(LOG_ERR, "Failed to load sound profile from '%s/%s'", folder, file);
  } else if (json_unpack(content, "{s:s, s:s, s:o}", "name", &name, "enhancement", &enhancement, "eq", &eq)) {
    syslog(LOG_ERR, "Failed to unpack sound profile from '%s/%s', missing essential keys", folder, file);
  } else if (eq_parse(eq, base::out(bands), &count)) {
    syslog(LOG_ERR, "Failed to parse EQ for sound profile '%s'", name);
  } else {
    return list_profile(name, enhancement, {bands.get(), count}, folder == pre_installed_folder);
  }
  return false;
}

void read_profiles(const char* folder, const char* kind) {
  const auto tally = read_folder(folder, std::bind_front(take_profile, folder));
  if (!tally) {
    syslog(LOG_ERR, "Failed to retrieve a file list of sound profiles from '%s'", folder);
  } else if (tally->taken < tally->files) {
    syslog(LOG_WARNING, "Failed to load all sound profiles from '%s', some profiles might not be available", folder);
  }
  if (!tally || (tally->files && !tally->taken)) syslog(LOG_WARNING, "Failed to load all %s sound profiles", kind);
}

// Nothing for a name that would lead out of the folder.
std::optional<std::string> custom_path(const char* name) {
  if (std::strchr(name, '/')) return std::nullopt;
  return std::string(custom_folder) + '/' + name + ".json";
}

da_error remove_file_of(const char* name) {
  const auto path = custom_path(name);
  if (!path) return fail(DA_ERROR_INTERNAL, "Failed to format path for removing sound profile '%s'", name);
  const auto removed = base::remove_file(*path);
  if (removed) return DA_OK;
  return fail(DA_ERROR_INTERNAL, "Failed to remove sound profile '%s' from file system: '%s'", name,
              removed.error().message().c_str());
}

}  // namespace

da_error sp_get_enhancements(pk_list** list) {
  if (!list) return fail(DA_ERROR_INVALID_ARGUMENT, "Failed to retrieve enhancements, invalid output argument");
  if (!enhancements) {
    enhancements.emplace();
    const auto tally = read_folder(enhancements_folder, take_enhancement);
    if (!tally) {
      enhancements.reset();
      syslog(LOG_ERR, "Failed to retrieve a list of available enhancements");
      return fail(DA_ERROR_INTERNAL, "Failed to load enhancements");
    }
    if (tally->taken < tally->files) {
      syslog(LOG_WARNING, "Not all enhancements could be loaded, sound profiles might not work properly");
    }
  }
  *list = enhancements->get();
  return DA_OK;
}

da_error sp_get_sound_profiles(pk_list** list) {
  if (!list) return fail(DA_ERROR_INVALID_ARGUMENT, "Failed to retrieve sound profiles, invalid output argument");
  if (!profiles) {
    profiles.emplace();
    read_profiles(pre_installed_folder, "pre-installed");
    read_profiles(custom_folder, "custom");
  }
  *list = profiles->get();
  return DA_OK;
}

da_error sp_add_sound_profile(const sp_sound_profile* profile, size_t max_bands) {
  const auto path = profile && profile->name ? custom_path(profile->name) : std::nullopt;
  if (!path || !profile->enhancement.name || (profile->bands == nullptr) != (profile->count == 0)) {
    return fail(DA_ERROR_INVALID_ARGUMENT, "Failed to add sound profile, not valid");
  }
  const char *name = profile->name, *enhancement = profile->enhancement.name;
  if (find_profile(name)) return DA_ERROR_ALREADY_EXISTS;
  if (!find_enhancement(enhancement)) return DA_ERROR_INVALID_ARGUMENT;
  if (!eq_validate(profile->bands, profile->count, max_bands)) return DA_ERROR_NOT_SUPPORTED;

  Json content = object(), eq;
  eq_save_to_json(profile->bands, profile->count, base::out(eq));
  if (!set(content, "name", name) || !set(content, "enhancement", enhancement) || !set(content, "eq", std::move(eq))) {
    return fail(DA_ERROR_INTERNAL, "Failed to pack JSON for new sound profile '%s'", name);
  }
  const std::string text = dump(content.get(), JSON_INDENT(4));
  if (text.empty()) return fail(DA_ERROR_INTERNAL, "Failed to dump JSON string for new sound profile '%s'", name);
  if (!pk_write_file_with_sync(path->c_str(), text.data(), text.size(), 0644)) {
    return fail(DA_ERROR_INTERNAL, "Failed to save new sound profile '%s' to disk", name);
  }
  if (!list_profile(name, enhancement, {profile->bands, profile->count}, false)) {
    syslog(LOG_WARNING, "Failed to save new sound profile '%s' to internal list, clearing cache instead", name);
    profiles.reset();
  }
  syslog(LOG_INFO, "Added sound profile '%s'", name);
  return DA_OK;
}

da_error sp_remove_sound_profile(const char* given_name) {
  if (!given_name) return fail(DA_ERROR_INVALID_ARGUMENT, "Failed to remove sound profile, no name supplied");
  const std::string name = given_name;  // it may be the listed profile's own
  const sp_sound_profile* profile = find_profile(name.c_str());
  if (!profile) return DA_ERROR_NOT_FOUND;
  if (profile->pre_installed) return DA_ERROR_NOT_SUPPORTED;
  if (remove_file_of(name.c_str())) return fail(DA_ERROR_INTERNAL, "Failed to remove sound profile '%s'", name.c_str());
  if (!pk_list_remove_key(profiles->get(), name.c_str())) {
    syslog(LOG_WARNING, "Failed to remove sound profile '%s' from internal list, clearing cache instead", name.c_str());
    profiles.reset();
  }
  syslog(LOG_INFO, "Removed sound profile '%s'", name.c_str());
  return DA_OK;
}

da_error sp_validate_enhancement_eq_list(const pk_list* eqs, size_t max_bands) {
  if (!eqs) return DA_ERROR_INVALID_ARGUMENT;
  for (const auto& [name, eq] : elements<da_eq_parametric_filter_bank>(eqs)) {
    if (!find_enhancement(name) || !eq_validate(eq.bands, eq.count, max_bands)) return DA_ERROR_NOT_SUPPORTED;
  }
  return DA_OK;
}

void sp_free() {
  profiles.reset();
  enhancements.reset();
}
