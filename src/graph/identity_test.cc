#include "graph/identity.h"

#include "base/testing/test.h"
#include "storage/testing/samples.h"

namespace kelbrant::graph {
namespace {

using storage::filled_uuid;

TEST(Identity, AFactEdgeIsNamedByItsEndsAndItsRelation) {
  EXPECT_EQ(
      to_hex(identity::fact_edge_uuid(filled_uuid(0x11), filled_uuid(0x22), "WORKS_AT").view()),
      "83980f3b056ca72a93d8de15562571fc");
}

TEST(Identity, ALinkEdgeHashesALongPayloadAfterItsLength) {
  const Bytes payload(300, 'p');
  const Bytes hashed =
      "tag" + Bytes(16, 2) + Bytes(16, 1) + hex_bytes("000000000000012c") + payload;
  EXPECT_EQ(identity::link_edge_uuid("tag", filled_uuid(2), filled_uuid(1), payload),
            Uuid16::from_digest(blake3(hashed)));
}

TEST(Identity, ProvenanceIsASortedSet) {
  const Bytes low = filled_uuid(1).to_bytes(), high = filled_uuid(0x80).to_bytes();
  EXPECT_THAT(identity::merged_episode_provenance({}, filled_uuid(1)), testing::ElementsAre(low));
  EXPECT_THAT(identity::merged_episode_provenance({high, low, high, "\1"}, filled_uuid(1)),
              testing::ElementsAre("\1", low, high));
}

}  // namespace
}  // namespace kelbrant::graph
