// gRPC server reflection, v1 and v1alpha, with which tools learn the schema from the port itself.
// It lists every service of the schema, served or not, except itself.

#pragma once

#include "base/bytes.h"
#include "edge/routes.h"
#include "wire/codec.h"

namespace kelbrant::edge {

// Over the schema that is built into the program.
void add_reflection(Routes& routes);

// Over an encoded `FileDescriptorSet`.
wire::Result<> add_reflection(Routes& routes, ByteView descriptor_set);

}  // namespace kelbrant::edge
