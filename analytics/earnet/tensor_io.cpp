#include <cerrno>
#include <climits>
#include <cstring>
#include <sys/mman.h>
#include <vector>

#include "analytics/earnet/earnet.h"
#include "analytics/earnet/service.h"

namespace {

using namespace analytics::earnet;
using analytics::fail;

struct TensorIo : tensor_io {
  std::vector<tensor_map> entries;

  ~TensorIo() {
    for (const tensor_map& map : entries)
      if (map.address) munmap(map.address, map.size);
  }
};

bool map_tensor(tivanTensor* tensor, tensor_map& map) {
  ErrorOut error;
  size_t size = 0;
  if (!tivanGetTensorFdSize(tensor, &size, error) || size == 0 || size > INT_MAX)
    return fail("Failed reading tensor output sizes: (%d): %s", error.code(), error.message());
  const int fd = tivanGetTensorFd(tensor, error);
  if (fd == TIVAN_INVALID_FD)
    return fail("Failed to get fd from tivan tensor: (%d): %s", error.code(), error.message());
  void* address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, tivanGetTensorFdOffset(tensor, error));
  if (address == MAP_FAILED) return fail("mmap failed %s", std::strerror(errno));
  map = {-1, static_cast<int>(size), address};
  return true;
}

}  // namespace

tensor_io* tensor_io_create(tivanTensor** tensors, int count) try {
  if (!tensors || count <= 0) {
    fail("Illegal argument");
    return nullptr;
  }
  auto* io = new TensorIo{{count, tensors}, std::vector<tensor_map>(count, {.fd = -1})};
  io->maps = io->entries.data();
  return io;
} catch (const std::bad_alloc&) {
  return nullptr;
}

int tensor_io_map_memory(tensor_io* io) {
  if (!io || !io->tensors) return analytics::refuse("Illegal argument");
  for (int i = 0; i < io->count; ++i)
    if (!io->maps[i].address && !map_tensor(io->tensors[i], io->maps[i])) return -1;
  io->mapped = true;
  return 0;
}

void tensor_io_delete(tensor_io* io) { delete static_cast<TensorIo*>(io); }
