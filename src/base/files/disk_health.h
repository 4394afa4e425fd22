// What this process has learned of its disks, for code that only knows that a store has failed.

#pragma once

#include <cstdint>

namespace kelbrant {

// Whether the system has ever refused to store or to sync something, be it for want of room or of
// file descriptors.
bool has_refused_writes();

// How many files of databases were not as they had been written.
uint64_t damaged_files();
void count_damaged_file();

}  // namespace kelbrant
