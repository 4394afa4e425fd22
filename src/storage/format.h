// The format of a store's rows, for whoever opens something else before the store.

#pragma once

#include <string>

#include "base/files/file.h"
#include "rivize/error.h"

namespace kelbrant::storage {

// `Store::open` refuses a store with rows of another format (`kRowFormat`), and leaves it to the
// program that wrote it. This does so before its logs, or those that belong to it, are converted.
rivize::Result<> check_format(const std::string& dir, FileSystem& files = FileSystem::real());

}  // namespace kelbrant::storage
