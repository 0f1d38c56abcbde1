#include "romtag.h"

#include <cstring>

#include "base/files.h"

char* romtag_get_single(const char* name) try {
  if (!name || std::strchr(name, '/')) return nullptr;
  const auto text = base::read_file(std::string("/etc/romtag/") + name, 4096);
  return text ? strndup(text->c_str(), text->find('\n')) : nullptr;
} catch (const std::exception&) {
  return nullptr;
}
