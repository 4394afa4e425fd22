// The settings of one column family. They are given when the family is created and stored in the
// MANIFEST; from then on the stored ones hold, whatever a later caller would have chosen.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

// When a log reaches the disk. A commit that returned survives the death of the process in every
// mode; the modes differ in what a power cut may take.
enum class SyncMode : uint8_t {
  kNone = 0,      // the newest commits, however many
  kFull = 1,      // nothing: a commit returns once it is synced
  kInterval = 2,  // the commits of the last interval
};

// "None", "Full" or "Interval".
std::string_view sync_mode_name(SyncMode mode);

enum class CompactionStyle : uint8_t {
  kLevel = 0,
  kFifo = 1,  // nothing is merged; the oldest tables are dropped
};

// The numbers are stored in table blocks.
enum class Compression : uint8_t {
  kNone = 0,
  kSnappy = 1,
  kLz4 = 2,
  kZstd = 3,
  kLz4Fast = 4,  // the same format as kLz4
  kDeflate = 5,
};

// In each list of rules the longest matching prefix wins, and the later rule of two equally long.

struct CompressionRule {
  Bytes prefix;
  Compression compression = Compression::kNone;
};

struct PartitionRule {
  Bytes prefix;
  std::string name;
};

struct TierRule {
  Bytes prefix;
  std::string tier;                      // "ssd" is the database's own directory
  std::chrono::microseconds min_age{0};  // of the partition's newest table
};

// Derives bottom-level partitions from keys, in place of a list of rules. Called from any thread.
class PartitionFn {
 public:
  virtual ~PartitionFn() = default;

  // The length of the key's partition prefix.
  virtual size_t boundary(ByteView key) const = 0;

  // Stored as text: what is not UTF-8 in it becomes U+FFFD.
  virtual std::optional<std::string> name_of(ByteView key) const = 0;

  // The name under which it is stored, and found again in `Options::partition_fns`.
  virtual std::optional<std::string> name() const = 0;
};

// The rule list, a function, or the name of a function that has yet to be looked up.
using PartitionScheme =
    std::variant<std::monostate, std::shared_ptr<const PartitionFn>, std::string>;

struct ColumnFamilyConfig {
  std::string comparator = "memcmp";

  // The size of level 1 and of merged tables, and of a memtable if the family has its own log.
  uint64_t write_buffer_size = 64 << 20;
  // These are for its own log. Commits wait while this many frozen memtables await their flush.
  uint32_t max_immutable_memtables = 20;
  SyncMode sync_mode = SyncMode::kNone;
  std::chrono::microseconds sync_interval = std::chrono::milliseconds(128);

  Compression compression = Compression::kNone;
  // Entry n holds for level n, the last for all deeper ones; empty for `compression` everywhere.
  std::vector<Compression> compression_per_level;
  std::vector<CompressionRule> compression_rules;
  bool bloom_enabled = true;
  double bloom_fp_rate = 0.01;
  // Values of at least this size are kept apart from the keys, in the table's value log.
  uint64_t vlog_threshold = 512;
  bool btree_index = false;

  CompactionStyle compaction_style = CompactionStyle::kLevel;
  uint64_t level_fanout = 10;
  uint32_t l0_compaction_trigger = 4;
  uint64_t fifo_max_bytes = 0;            // 0 for no limit
  std::chrono::microseconds fifo_ttl{0};  // 0 for no limit

  std::vector<PartitionRule> partition_rules;
  PartitionScheme partition_scheme;
  std::vector<TierRule> tier_rules;

  // `InvalidArgs` if no family can be created with these settings.
  Result<> validate() const;

  // The form stored in the MANIFEST. Decoding never fails: what is missing keeps its default.
  Bytes encode() const;
  static ColumnFamilyConfig decode(ByteView bytes);
};

}  // namespace kelbrant::rivize
