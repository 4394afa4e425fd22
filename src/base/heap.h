// How the process treats memory that it has freed.

#pragma once

#include <cstdint>

namespace kelbrant {

// For the `main` of a server, before it starts threads. Left alone, the C library hands each freed
// megabyte back to the kernel, and a stream of large messages spends a third of its time faulting
// the pages in again. After this call each of its arenas keeps up to 32 MiB for reuse.
void keep_freed_memory();

// To be called now and then. Once the arenas of all threads together keep more than `kept` bytes
// of freed memory, most of it between allocations, all of that goes back to the kernel.
void return_freed_memory(uint64_t kept);

}  // namespace kelbrant
