// Counts what the whole process takes from the heap, in C and in C++, for code that promises to take nothing.
// A test binary that uses it links `allocation_counter`.
#pragma once

#include <cstddef>

namespace base {

// Since the process began.
std::size_t allocations();

}  // namespace base
