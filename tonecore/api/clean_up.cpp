// The end of all that the library keeps between calls. The next call begins anew.
#include "da_init.h"
#include "tonecore.h"
#include "tonecore/api/amplifier.h"
#include "tonecore/api/tables.h"

using namespace tonecore;

da_error init_free() {
  unload_devices();
  conf_free();
  sp_free();
  forget_poe_class();
  return DA_OK;
}

da_error da_free() { return init_free(); }
