#include "graph/apply/checks.h"

#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using Checks = ShardTest;

TEST_F(Checks, StoredRecordsMustFitTheirKeys) {
  const Uuid16 uuid = filled_uuid(1);
  const Bytes tag = AclTag::group_for("g").to_bytes();
  const pb::NodeRecord node{.uuid = uuid.to_bytes(), .labels = {65'535}, .acl_tag = tag};
  const pb::EdgeRecord edge{.edge_uuid = uuid.to_bytes(),
                            .etype = 65'535,
                            .src = uuid.to_bytes(),
                            .dst = uuid.to_bytes(),
                            .acl_tag = tag,
                            .episodes = {uuid.to_bytes()}};
  const auto node_error = [&](auto change) {
    pb::NodeRecord changed = node;
    change(changed);
    put_record(Cf::kGNode, keys::node_key(kShard, uuid), changed);
    return error_text(in_txn(stored_node, uuid));
  };
  const auto edge_error = [&](auto change) {
    pb::EdgeRecord changed = edge;
    change(changed);
    put_record(Cf::kGEdge, keys::edge_key(kShard, uuid), changed);
    return error_text(in_txn(stored_edge, uuid));
  };
  EXPECT_EQ(node_error([](auto&) {}), kNoError);
  EXPECT_EQ(edge_error([](auto&) {}), kNoError);

  const std::pair<std::string, std::string> cases[] = {
      {node_error([](auto& it) { it.uuid.pop_back(); }), "stored uuid is not 16 bytes"},
      {node_error([](auto& it) { it.uuid[0] = 2; }), "g_node key/record mismatch"},
      {node_error([](auto& it) { it.labels = {70'000}; }), "stored label/etype id exceeds u16"},
      {node_error([](auto& it) { it.acl_tag.clear(); }), "stored ACL tag is not 9 bytes"},
      {node_error([](auto& it) { it.acl_tag[0] = 3; }), "stored ACL tag discriminant"},
      {node_error([](auto& it) { it.summary = Bytes(1 << 20, 'x'); }),
       "stored node exceeds maximum encoded size"},
      {edge_error([](auto& it) { it.edge_uuid[0] = 2; }), "g_edge key/record mismatch"},
      {edge_error([](auto& it) { it.dst.clear(); }), "stored uuid is not 16 bytes"},
      {edge_error([](auto& it) { it.etype = 70'000; }), "stored label/etype id exceeds u16"},
      {edge_error([](auto& it) { it.acl_tag.clear(); }), "stored ACL tag is not 9 bytes"},
      {edge_error([](auto& it) { it.episodes.push_back("e"); }), "stored uuid is not 16 bytes"},
      {edge_error([](auto& it) { it.fact = Bytes(1 << 20, 'x'); }),
       "stored edge exceeds maximum encoded size"},
  };
  for (const auto& [error, text] : cases) EXPECT_EQ(error, "malformed data: " + text);

  const Key key = keys::node_key(kShard, uuid);
  EXPECT_EQ(error_text(decode_stored_node_at(key.view().substr(1), "", kShard)),
            "malformed data: graph record key length");
  EXPECT_EQ(error_text(decode_stored_edge_at(key, "", kShard + 1)),
            "malformed data: graph record key shard mismatch");
}

}  // namespace
}  // namespace kelbrant::graph
