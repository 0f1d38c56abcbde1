// Multicast paging: keeps the ranked sources, and tells them to the audio routing service.
#include <ivlog.h>

#include "castwarden/daemon/daemon.h"

int main() {
  iv_log_stdout();
  return castwarden::run_daemon();
}
