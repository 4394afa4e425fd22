#include "rivize/config.h"

#include "base/testing/test.h"

namespace kelbrant::rivize {
namespace {

using namespace std::chrono_literals;
using Config = ColumnFamilyConfig;

// Nothing in it has its default.
Config unusual_config() {
  return {.comparator = "int64",
          .write_buffer_size = 1,
          .max_immutable_memtables = 5,
          .sync_mode = SyncMode::kInterval,
          .sync_interval = 1500ms,
          .compression = Compression::kZstd,
          .compression_per_level = {Compression::kNone, Compression::kDeflate},
          .compression_rules = {{"\xff", Compression::kLz4}},
          .bloom_enabled = false,
          .bloom_fp_rate = 0.5,
          .vlog_threshold = 3,
          .btree_index = true,
          .compaction_style = CompactionStyle::kFifo,
          .level_fanout = 2,
          .l0_compaction_trigger = 9,
          .fifo_max_bytes = 6,
          .fifo_ttl = 7us,
          .partition_rules = {{"p", "n"}},
          .partition_scheme = "f",
          .tier_rules = {{"t", "c", 8us}}};
}

const Bytes kUnusualBytes = hex_bytes(
    "05 696e743634  03  0100000000000000 0200000000000000 0300000000000000  00 000000000000e03f"
    "09000000 05000000  01  02 60e3160000000000  02 0005  01 0600000000000000 0700000000000000"
    "01 01ff 02  01 0170 016e  01 0174 0163 0800000000000000  5645534b50464e31 0166");

TEST(Config, HasItsKnownBytes) {
  EXPECT_EQ(unusual_config().encode(), kUnusualBytes);
  EXPECT_EQ(Config::decode(kUnusualBytes).encode(), kUnusualBytes);
}

TEST(Config, WhatIsCutOffKeepsItsDefault) {
  EXPECT_EQ(Config::decode("").encode(), Config().encode());
  const Config start{.comparator = "int64", .compression = Compression::kZstd};
  EXPECT_EQ(Config::decode(kUnusualBytes.substr(0, 14)).encode(), start.encode());

  Config without_tiers = unusual_config();
  without_tiers.tier_rules.clear();
  without_tiers.partition_scheme = {};
  EXPECT_EQ(Config::decode(kUnusualBytes.substr(0, kUnusualBytes.size() - 11)).encode(),
            without_tiers.encode());
}

TEST(Config, AnUnknownCodeIsPassedOverButEndsAList) {
  Config config = unusual_config();
  config.sync_mode = static_cast<SyncMode>(7);
  config.compression_rules.push_back({"x", static_cast<Compression>(9)});
  const Config decoded = Config::decode(config.encode());
  EXPECT_EQ(decoded.sync_mode, SyncMode::kNone);
  EXPECT_EQ(decoded.fifo_ttl, 7us);
  EXPECT_TRUE(decoded.compression_rules.empty());
  EXPECT_TRUE(decoded.partition_rules.empty());
}

TEST(Config, LongListsGoOnInTheOverflowSection) {
  Config config{.partition_scheme = "f"};
  for (int i = 0; i < 300; ++i) config.partition_rules.push_back({std::to_string(i), "n"});
  const Bytes bytes = config.encode();
  const size_t overflow = bytes.find("VESKOVF1") + 8;
  EXPECT_EQ(bytes.substr(overflow, 7), hex_bytes("00 00 2d 03323535"));
  EXPECT_EQ(Config::decode(bytes).encode(), bytes);
  EXPECT_EQ(Config::decode(bytes.substr(0, overflow + 3 + 2 * 6 + 1)).partition_rules.size(), 257u);
}

TEST(Config, Validation) {
  const auto unknown = static_cast<Compression>(6);
  const std::pair<Config, std::string> cases[] = {
      {{.partition_rules = {{"a", "x"}, {"b", "v"}, {"b", "w"}, {"a", "y"}}},
       R"(duplicate partition prefix "a" (rules "x" and "y"))"},
      {{.tier_rules = {{"\xff", "x"}, {"\xff", "y"}}},
       "duplicate tier prefix \"\uFFFD\" (tiers \"x\" and \"y\")"},
      {{.compression = unknown}, "unknown compression 6"},
      {{.compression_per_level = {unknown}}, "unknown compression 6"},
      {{.compression_rules = {{"a", unknown}}}, "unknown compression 6"},
      {{.partition_rules = {{"a", "\xff"}}}, "partition name is not UTF-8"},
      {{.partition_scheme = "\xff"}, "partition scheme name is not UTF-8"},
      {{.tier_rules = {{"a", "\xff"}}}, "tier name is not UTF-8"},
  };
  for (const auto& [config, error] : cases) {
    EXPECT_EQ(error_text(config.validate()), "invalid arguments: " + error);
  }
  EXPECT_OK(unusual_config().validate());
}

}  // namespace
}  // namespace kelbrant::rivize
