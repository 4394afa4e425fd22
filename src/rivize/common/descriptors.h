// Running out of file descriptors says nothing about the disk: the operation never began, and can
// be tried again.

#pragma once

#include <cerrno>

#include "base/files/file.h"

namespace kelbrant::rivize {

inline bool is_out_of_descriptors(const IoError& error) {
  return error.code() == EMFILE || error.code() == ENFILE;
}

}  // namespace kelbrant::rivize
