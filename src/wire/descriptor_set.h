// The published schema, as reflection serves it to clients.

#pragma once

#include "base/bytes.h"

namespace kelbrant::wire {

// An encoded `google.protobuf.FileDescriptorSet` with comments, in which every file comes after
// those it imports. The bytes are part of the program and never go away.
ByteView descriptor_set();

}  // namespace kelbrant::wire
