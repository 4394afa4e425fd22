#include <fmt/core.h>

#include "base/random.h"
#include "graph/builtins.h"
#include "graph/text/bm25.h"
#include "graph/text/scope_bitmaps.h"
#include "storage/keys.h"
#include "storage/scan.h"
#include "workload.h"

namespace kelbrant::bench {
namespace {

using storage::Cf;
namespace keys = storage::keys;

constexpr uint32_t kShard = 1;
constexpr uint32_t kDocuments = 1'000'000;
constexpr uint32_t kDocumentsPerCommit = 1'000;
constexpr int kGroups = 100;

// Half nodes, half edges, with uuids in no relation to their docids.
void fill(const storage::Store& store) {
  Random random(1);
  for (uint32_t docid = 0; docid < kDocuments;) {
    rivize::Txn txn = store.begin(rivize::IsolationLevel::kReadCommitted);
    for (uint32_t i = 0; i < kDocumentsPerCommit; ++i, ++docid) {
      const storage::Uuid16 uuid = random_uuid(random);
      const std::string group = fmt::format("group-{}", random.below(kGroups));
      const Bytes tag = storage::AclTag::group_for(group).to_bytes();
      if (docid % 2 == 0) {
        const pb::NodeRecord node{.uuid = uuid.to_bytes(),
                                  .labels = {graph::labels::kEntity},
                                  .name = "Ada Lovelace",
                                  .group_id = group,
                                  .acl_tag = tag,
                                  .summary = std::string(200, 's')};
        must(txn.put(store[Cf::kGNode], keys::node_key(kShard, uuid), wire::encode(node)));
      } else {
        const pb::EdgeRecord edge{.edge_uuid = uuid.to_bytes(),
                                  .etype = graph::etypes::kRelatesTo,
                                  .src = uuid.to_bytes(),
                                  .dst = uuid.to_bytes(),
                                  .fact = std::string(80, 'f'),
                                  .group_id = group,
                                  .acl_tag = tag};
        must(txn.put(store[Cf::kGEdge], keys::edge_key(kShard, uuid), wire::encode(edge)));
      }
      Bytes value;
      append_be(value, docid);
      must(txn.put(store[Cf::kDDocid], keys::docid_key(kShard, uuid), value));
    }
    must(txn.commit());
  }
}

void scan_same_rows(const storage::Store& store) {
  rivize::Txn txn = store.begin();
  uint64_t rows = 0;
  for (const Cf family : {Cf::kDDocid, Cf::kGNode, Cf::kGEdge}) {
    must(storage::scan_prefix(txn, store[family], keys::shard_prefix(kShard),
                              [&](ByteView, ByteView value) { rows += !value.empty(); }));
  }
  INVARIANT(rows == 2 * kDocuments, "the scan meets every row");
}

void build_bitmaps(const storage::Store& store) {
  const graph::Bm25ScopeBitmaps scopes = must(graph::build_bm25_scope_bitmaps(store, kShard));
  INVARIANT(scopes.bitmap(storage::AclTag::group_for("group-0")), "the groups have bitmaps");
}

const Workload kScope("scope-1m", [](const std::string& dir) {
  fill(*open_store(dir));
  const auto store = open_store(dir);
  const auto [rate, scan_rate] = best_of(
      5, [&] { return per_second(kDocuments, [&] { build_bitmaps(*store); }); },
      [&] { return per_second(kDocuments, [&] { scan_same_rows(*store); }); });
  return Outcome{"documents", rate, "a full scan of the rows", scan_rate, 1 / 1.5};
});

}  // namespace
}  // namespace kelbrant::bench
