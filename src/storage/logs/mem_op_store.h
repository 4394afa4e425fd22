// The memory-operation log: the transitions that episodes, nodes and edges went through on this
// node, read as the trace of one element. The store does not look inside a record.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "storage/ids.h"
#include "storage/logs/node_log.h"

namespace kelbrant::storage {

struct MemOpRecord {
  uint64_t seq = 0;
  int64_t ts_us = 0;
  Bytes record;

  bool operator==(const MemOpRecord&) const = default;
};

// To be stored.
struct MemOpEntry {
  uint64_t seq = 0;
  Uuid16 element;
  int64_t ts_us = 0;
  Bytes record;
};

class MemOpStore : public NodeLog {
 public:
  static rivize::Result<std::shared_ptr<MemOpStore>> open(const std::string& dir,
                                                          const NodeLogOptions& options = {});

  // Stores each entry under its `seq`; all or none.
  rivize::Result<> append_at(const std::vector<MemOpEntry>& entries);

  // Oldest first.
  rivize::Result<std::vector<MemOpRecord>> trace(const Uuid16& element) const;

 private:
  using NodeLog::NodeLog;
};

}  // namespace kelbrant::storage
