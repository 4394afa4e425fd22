// What every read of a shard takes, and every write of its state machine: a transaction of the
// shard's store. It sees one state, whatever others commit meanwhile.
//
//   auto node = TRY(graph::get_node(at, uuid));

#pragma once

#include <cstdint>
#include <optional>

#include "storage/store.h"

namespace kelbrant::storage {

struct ShardView {
  rivize::Txn& txn;
  const Store& store;
  uint32_t shard;

  // Of the labels and edge types of the shard.
  const SchemaRegistry& names() const { return store.names(); }

  // The row of this key, with the lifetime that `Txn::find` gives it.
  rivize::Result<std::optional<ByteView>> find(Cf family, ByteView key) const {
    return txn.find(store[family], key);
  }
};

}  // namespace kelbrant::storage
