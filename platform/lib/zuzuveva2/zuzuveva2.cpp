#include "zuzuveva2.h"

#include <cstdio>
#include <fnmatch.h>
#include <sstream>

#include "base/files.h"

static_assert(sizeof(dorur2_error) == 260);

namespace {

constexpr const char* rules_file = "/etc/zuzuveva2/rules";

bool initialized = false;

bool refuse(dorur2_error* error, int code, const char* message) {
  error->code = code;
  std::snprintf(error->message, sizeof error->message, "%s", message);
  return false;
}

}  // namespace

bool dorur2_init(dorur2_error* error) {
  initialized = base::read_file(rules_file).has_value();
  return initialized || refuse(error, DORUR2_FAILED, "the rules can't be read");
}

bool dorur2_check_username(const char* user, const char* action, dorur2_error* error) {
  if (!initialized) return refuse(error, DORUR2_FAILED, "not initialized");
  const auto text = base::read_file(rules_file);
  if (!text) return refuse(error, DORUR2_FAILED, "the rules can't be read");

  bool known = false;
  std::istringstream rules(*text);
  for (std::string name, pattern; rules >> name >> pattern;) {
    if (name != user) continue;
    if (::fnmatch(pattern.c_str(), action, 0) == 0) return true;
    known = true;
  }
  return known ? refuse(error, DORUR2_NOT_ALLOWED, "not allowed") : refuse(error, DORUR2_UNKNOWN_USER, "unknown user");
}

void dorur2_release() { initialized = false; }
