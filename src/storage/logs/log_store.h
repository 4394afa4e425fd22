// The debug log: what the pipeline did on this node, read newest first. An event is a short summary
// and may have a large payload; the store looks inside neither.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "storage/ids.h"
#include "storage/logs/node_log.h"

namespace kelbrant::storage {

struct LogRecord {
  uint64_t seq = 0;
  int64_t ts_us = 0;
  Uuid16 id;
  Bytes event;

  bool operator==(const LogRecord&) const = default;
};

// To be stored.
struct LogEntry {
  uint64_t seq = 0;
  int64_t ts_us = 0;
  Uuid16 id;
  Bytes event;
  std::optional<Bytes> payload = {};
};

class LogStore : public NodeLog {
 public:
  static rivize::Result<std::shared_ptr<LogStore>> open(const std::string& dir,
                                                        const NodeLogOptions& options = {});

  // Stores each entry under its `seq`; all or none.
  rivize::Result<> append_at(const std::vector<LogEntry>& entries);

  // The newest events whose numbers are below `before`.
  rivize::Result<std::vector<LogRecord>> scan_desc(std::optional<uint64_t> before,
                                                   size_t limit) const;

  rivize::Result<std::optional<Bytes>> payload(const Uuid16& id) const;

  // Both return how many events were removed. The numbering goes on.
  rivize::Result<uint64_t> clear() { return remove_all(); }
  rivize::Result<uint64_t> truncate(uint64_t keep) { return keep > 0 ? trim(keep, 0, 0) : clear(); }

 private:
  using NodeLog::NodeLog;
};

}  // namespace kelbrant::storage
