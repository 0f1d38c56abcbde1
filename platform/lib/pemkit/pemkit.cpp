#include "pemkit.h"

#include <cstring>
#include <glib.h>
#include <string>

const char* pemkit_get_cert_root_path() { return "/etc/vereviz/certificates/"; }

char* pemkit_get_pem(const char* id, void*) {
  char* text = nullptr;
  if (id && !std::strchr(id, '/'))
    g_file_get_contents((pemkit_get_cert_root_path() + std::string(id)).c_str(), &text, nullptr, nullptr);
  return text;
}
