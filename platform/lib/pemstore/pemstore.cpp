#include "pemstore.h"

#include <filesystem>
#include <list>
#include <pemkit.h>
#include <string>

struct PemstoreSet {
  std::string path;
};

namespace {

std::list<PemstoreSet> looked_up;

bool is_folder(const std::string& name) {
  std::error_code missing;
  return std::filesystem::is_directory(pemkit_get_cert_root_path() + name, missing);
}

}  // namespace

bool pemstore_init() { return is_folder(""); }
void pemstore_release() { looked_up.clear(); }

const PemstoreSet* pemstore_lookup(const char* name) {
  if (!is_folder(name)) return nullptr;
  looked_up.push_back({name});
  return &looked_up.back();
}

const char* pemstore_get_path(const PemstoreSet* set) { return set->path.c_str(); }
