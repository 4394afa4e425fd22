// Writes files with secrets, which other users cannot read even for a moment.

#pragma once

#include <string>

#include <sys/types.h>

#include "base/files/file.h"

namespace kelbrant {

// Gives `path` this content as `FileSystem::replace_file` does, in a file that has had these
// permissions from the start.
IoResult<> replace_file_with_mode(const std::string& path, ByteView content, mode_t mode);

}  // namespace kelbrant
