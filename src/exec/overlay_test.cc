#include "exec/overlay.h"

#include "base/testing/test.h"
#include "storage/testing/samples.h"
#include "wire/codec.h"

namespace kelbrant::exec {
namespace {

using storage::numbered_uuid;
using testing::ElementsAre;

std::shared_ptr<Node> node(uint64_t id, std::string name = {}) {
  const Uuid16 uuid = numbered_uuid(id);
  return std::make_shared<Node>(uuid,
                                pb::NodeRecord{.uuid = uuid.to_bytes(), .name = std::move(name)});
}

std::shared_ptr<Edge> edge(uint64_t id, uint64_t src, uint64_t dst) {
  const Uuid16 uuid = numbered_uuid(id);
  return std::make_shared<Edge>(uuid, pb::EdgeRecord{.edge_uuid = uuid.to_bytes(),
                                                     .src = numbered_uuid(src).to_bytes(),
                                                     .dst = numbered_uuid(dst).to_bytes()});
}

TEST(Overlay, BecomesTheEffectsOfOneBatch) {
  Overlay overlay;
  EXPECT_TRUE(overlay.empty());
  overlay.put_edge(edge(11, 1, 2));
  overlay.put_node(node(1));
  overlay.delete_edge(numbered_uuid(12));
  overlay.put_node(node(2, "old"));
  overlay.push_vector({.vkind = 1, .uuid = numbered_uuid(2).to_bytes()});
  overlay.push_vector({.vkind = 1, .uuid = numbered_uuid(1).to_bytes()});
  overlay.push_vector({.vkind = 0, .uuid = numbered_uuid(2).to_bytes()});
  // The old node's edges and vectors go before the new one comes.
  overlay.delete_node(numbered_uuid(1), true);
  overlay.put_node(node(1, "again"));
  overlay.put_node(node(2, "new"));
  overlay.delete_node(numbered_uuid(3), false);
  overlay.put_edge(edge(12, 1, 3));
  EXPECT_FALSE(overlay.empty());

  EXPECT_THAT(
      overlay.take_effects(),
      ElementsAre(pb::Effect::delete_node({.uuid = numbered_uuid(1).to_bytes(), .detach = true}),
                  pb::Effect::put_node(node(1, "again")->record),
                  pb::Effect::put_node(node(2, "new")->record),
                  pb::Effect::delete_node({.uuid = numbered_uuid(3).to_bytes()}),
                  pb::Effect::put_edge(edge(11, 1, 2)->record),
                  pb::Effect::delete_edge({.edge_uuid = numbered_uuid(12).to_bytes()}),
                  pb::Effect::put_edge(edge(12, 1, 3)->record),
                  pb::Effect::set_vector({.vkind = 1, .uuid = numbered_uuid(2).to_bytes()}),
                  pb::Effect::set_vector({.vkind = 0, .uuid = numbered_uuid(2).to_bytes()})));
}

TEST(Overlay, KnowsTheStagedEdgesOfANode) {
  Overlay overlay;
  const auto edges_at = [&](uint64_t node) {
    std::vector<Uuid16> uuids;
    for (const EdgeRef& edge : overlay.edges_at(numbered_uuid(node))) uuids.push_back(edge->uuid);
    return uuids;
  };
  overlay.put_edge(edge(11, 1, 2));
  overlay.put_edge(edge(12, 2, 2));
  overlay.put_edge(edge(13, 3, 1));
  overlay.put_edge(edge(11, 1, 2));
  EXPECT_THAT(edges_at(1), ElementsAre(numbered_uuid(11), numbered_uuid(13)));
  EXPECT_THAT(edges_at(2), ElementsAre(numbered_uuid(11), numbered_uuid(12)));
  overlay.delete_edge(numbered_uuid(11));
  overlay.put_edge(edge(13, 3, 4));
  EXPECT_THAT(edges_at(1), ElementsAre());
  EXPECT_THAT(edges_at(3), ElementsAre(numbered_uuid(13)));
  EXPECT_THAT(edges_at(9), ElementsAre());
}

}  // namespace
}  // namespace kelbrant::exec
