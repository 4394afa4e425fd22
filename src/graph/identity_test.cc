#include "graph/identity.h"

#include "base/testing/test.h"
#include "storage/testing/samples.h"

namespace kelbrant::graph {
namespace {

using storage::filled_uuid;

TEST(Identity, ALinkEdgeHashesALongPayloadAfterItsLength) {
  const Bytes payload(300, 'p');
  const Bytes hashed =
      "tag" + Bytes(16, 2) + Bytes(16, 1) + hex_bytes("000000000000012c") + payload;
  EXPECT_EQ(identity::link_edge_uuid("tag", filled_uuid(2), filled_uuid(1), payload),
            Uuid16::from_digest(blake3(hashed)));
}

}  // namespace
}  // namespace kelbrant::graph
