// The fixture of src/graph/ tests: a new store in memory, and short ways to fill and read it.

#pragma once

#include <cstdint>

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "graph/testing/edge_rows.h"
#include "graph/types.h"
#include "storage/testing/test_store.h"
#include "wire/codec.h"

namespace kelbrant::graph {

using storage::filled_uuid;
using storage::numbered_uuid;

class ShardTest : public testing::Test {
 protected:
  static constexpr uint32_t kShard = 7;

  // Each write is committed at once.

  template <wire::Message Record>
  void put_record(Cf family, ByteView key, const Record& record) const {
    store.put(family, key, wire::encode(record));
  }

  void put_node(const Uuid16& uuid, pb::NodeRecord node = {}) const {
    node.uuid = uuid.to_bytes();
    put_record(Cf::kGNode, keys::node_key(kShard, uuid), node);
    store.put(Cf::kXGroup, keys::group_key(kShard, storage::group_digest(node.group_id),
                                           storage::ElementKind::kNode, keys::kAnyLabel, uuid));
  }

  void put_edge(const pb::EdgeRecord& edge,
                storage::RoleSet roles = storage::RoleSet::kBoth) const {
    rivize::Txn txn = store->begin();
    must(put_edge_rows({txn, *store, kShard}, edge, roles));
    must(txn.commit());
  }

  // Calls `function(at, arguments...)` in a new transaction, which it commits.
  template <typename Function, typename... Arguments>
  auto in_txn(Function function, const Arguments&... arguments) const {
    rivize::Txn txn = store->begin();
    auto result = function(ShardView{txn, *store, kShard}, arguments...);
    must(txn.commit());
    return result;
  }

  // Nothing for a success.
  template <typename T>
  static std::optional<Error::Code> error_code(const Result<T>& result) {
    return result ? std::nullopt : std::optional(result.error().code());
  }

  // Bytes that are no record of any type.
  static constexpr ByteView kUndecodable = "\xff";

  FaultFileSystem disk{1};
  storage::TestStore store{storage::test_store_options(disk)};
};

}  // namespace kelbrant::graph
