// Which backends serve a port and an API. The first question about a device loads its backends and applies its
// settings, which asks again. The tables live until `unload_devices`. For one thread at a time.
#pragma once

#include <da_vtable.h>
#include <expected>
#include <vector>

namespace tonecore {

template <class T>
using Result = std::expected<T, da_error>;
using Tables = std::vector<const da_vtable*>;

void unload_devices();

Result<Tables> all_tables(const da_port* port);
// Never none.
Result<Tables> tables_for(const da_port* port, da_api api, std::size_t most = SIZE_MAX);
Result<const da_vtable*> table_for(const da_port* port, da_api api);
// The first one, with what the later ones add to this API.
Result<da_vtable> merged_table(const da_port* port, da_api api);

struct Counts {
  int outputs = 0, inputs = 0, channels = 0;
};
Result<Counts> counts_of(const da_port* port);

// A device's inputs and then its outputs, or the channels of one of those.
Result<std::vector<da_port>> ports_below(const da_port& port);

}  // namespace tonecore
