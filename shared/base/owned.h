// What a C library hands out and wants back through a function of its own: a pointer that is moved, never shared.
//
//   using Archive = base::Owned<archive, archive_read_free>;
//   Archive reader(archive_read_new());
//   Owned<sd_bus, sd_bus_unref> bus;  sd_bus_open_system(base::out(bus));
#pragma once

#include <cstdlib>
#include <memory>

namespace base {

template <auto release>
struct Release {
  template <class T>
  void operator()(T* owned) const {
    release(owned);
  }
};

template <class T, auto release>
using Owned = std::unique_ptr<T, Release<release>>;

// From malloc.
template <class T>
using Allocated = Owned<T, std::free>;

// For a C function's result parameter: the handle takes what was written there at the end of the full expression, so
// look at it in the next statement only.
template <class Handle>
class Out {
 public:
  explicit Out(Handle& handle) : handle_(handle) {}
  Out(const Out&) = delete;
  ~Out() { handle_.reset(written_); }
  operator typename Handle::pointer *() { return &written_; }
  typename Handle::pointer* address() { return &written_; }  // for a function with variable arguments

 private:
  Handle& handle_;
  typename Handle::pointer written_ = nullptr;
};

template <class Handle>
Out<Handle> out(Handle& handle) {
  return Out<Handle>(handle);
}

}  // namespace base
