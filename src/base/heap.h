// How the process treats memory that it has freed.

#pragma once

#include <cstdint>

namespace kelbrant {

// For the `main` of a server, before it starts threads. Left alone, the C library hands each freed
// megabyte back to the kernel, and a stream of large messages spends a third of its time faulting
// the pages in again. After this call each of its arenas keeps up to 32 MiB for reuse.
void keep_freed_memory();

// The arenas of many threads keep a lot together, and what lies between allocations besides. If
// that is more than `kept` bytes, all of it goes back to the kernel. To be called now and then.
void return_freed_memory(uint64_t kept);

}  // namespace kelbrant
