// One ordered key space: its settings and its place in the database. Its data is in the `View`.

#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rivize/common/comparator.h"
#include "rivize/common/fnv.h"
#include "rivize/memtable/memtable.h"
#include "rivize/table/table_space.h"

namespace kelbrant::rivize {

class WriteBuffer;

class ColumnFamily {
 public:
  ColumnFamily(TableSpace table_space, size_t slot, std::shared_ptr<WriteBuffer> buffer)
      : space(std::move(table_space)),
        id(fnv_hash(space.family)),
        slot(slot),
        buffer(std::move(buffer)),
        active(std::make_shared<Memtable>(space.comparator)) {}

  const std::string& name() const { return space.family; }
  Comparator comparator() const { return space.comparator; }

  const TableSpace space;
  const uint64_t id;  // in the unified log
  const size_t slot;  // its position among the database's families
  const std::shared_ptr<WriteBuffer> buffer;

  // How many tables level 0 has beyond `l0_compaction_trigger`; 0 if no merge will reduce them, as
  // merges fail or the family has none. Set by the compactor, read by `Throttle`.
  std::atomic<uint32_t> overdue_tables = 0;

  // The memtable that takes commits. Only its buffer touches this, under the commit lock.
  std::shared_ptr<Memtable> active;
};

}  // namespace kelbrant::rivize
