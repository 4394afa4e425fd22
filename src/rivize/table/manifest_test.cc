#include "rivize/table/manifest.h"

#include "base/hash/hash.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"

namespace kelbrant::rivize {
namespace {

constexpr std::string_view kCorrupt = "corruption: manifest: corrupt or invalid";
const std::string kHeader = "464d4b56 01000000 0100000000000000 0000000000000000";

Bytes sealed(Bytes body) {
  append_le(body, crc32(body));
  return body;
}

Manifest full_manifest() {
  const SstMeta plain{1, 0, 300, 4, 5, 6, 7, "a", "z"};
  const SstMeta placed{2, 3, 1, 0, 9, 1361, 0, "", "\xff", "old", "cold", 1'700'000'000};
  return {{{"a", "settings", {plain, placed}, 8}, {"é", "", {}, 0}}, 3, 9, WalLayout::kUnified};
}

TEST(Manifest, HasItsKnownBytes) {
  const SstMeta on_a_tier{1, 2, 3, 4, 5, 6, 7, "a", "z", {}, "t"};
  const std::pair<Manifest, Bytes> cases[] = {
      {{.wal_layout = WalLayout::kUnified}, sealed(hex_bytes(kHeader + "00 5645534b57414c3101"))},
      {{}, sealed(hex_bytes(kHeader + "00"))},
      {{{{"a", "c", {}}}}, sealed(hex_bytes(kHeader + "01 0161 0163 00"))},
      {{{{"a", "c", {}, 258}}},
       sealed(hex_bytes(kHeader + "01 0161 11 63 5645534b464c5331 0201000000000000 00"))},
      // A tag without its number is none.
      {{{{"a", "VESKFLS1", {}}}}, sealed(hex_bytes(kHeader + "01 0161 08 5645534b464c5331 00"))},
      {{{{"a", "c", {on_a_tier}}}},
       sealed(hex_bytes(kHeader + "01 0161 0163 01 01020304050607 0161 017a  00  01 00 0174"))},
  };
  for (const auto& [manifest, bytes] : cases) {
    EXPECT_EQ(manifest.encode(), bytes);
    EXPECT_EQ(must(Manifest::decode(bytes)), manifest);
  }
  EXPECT_EQ(must(Manifest::decode(full_manifest().encode())), full_manifest());
}

TEST(Manifest, AnyDamageIsRefused) {
  const Bytes whole = full_manifest().encode();
  for (size_t at = 0; at < whole.size(); ++at) {
    EXPECT_EQ(error_text(Manifest::decode(whole.substr(0, at))), kCorrupt);
    for (int mask = 1; mask < 256; ++mask) {
      Bytes damaged = whole;
      damaged[at] ^= mask;
      ASSERT_EQ(error_text(Manifest::decode(damaged)), kCorrupt);
      // With a fitting checksum it may be another MANIFEST, but then one that can be saved again.
      if (const auto forged = Manifest::decode(sealed(damaged.substr(0, whole.size() - 4)))) {
        ASSERT_EQ(must(Manifest::decode(forged->encode())), *forged);
      }
    }
  }
}

TEST(Manifest, ForgedContentIsRefused) {
  const std::string cases[] = {
      kHeader,                                                       // no count
      "464d4b56 0100",                                               // cut off
      kHeader + "ffffffffffffffff7f",                                // endless families
      kHeader + "01 0161 00 ffffffffffffffff7f",                     // endless tables
      kHeader + "01 01ff 00 00",                                     // a name that is no text
      kHeader + "01 0161 00 01 01 ffffffff0f 0000000000 00 00",      // an absurd level
      kHeader + "01 0161 00 01 01 00 0000000000 00 00  01 01 0170",  // a partition of no table
      kHeader + "00 5645534b57414c31 00",
      kHeader + "00 5645534b57414c31 01 00",
  };
  for (const std::string& digits : cases) {
    EXPECT_EQ(error_text(Manifest::decode(sealed(hex_bytes(digits)))), kCorrupt) << digits;
  }
}

TEST(Manifest, OfAnotherVersionIsNotReadAnyFurther) {
  EXPECT_EQ(error_text(Manifest::decode(sealed(hex_bytes("464d4b56 04000000 ff")))),
            "invalid database: another version wrote it, with a MANIFEST of version 4. Go on with "
            "that one: this one reads only version 1");
}

TEST(Manifest, APowerCutLeavesTheOldOrTheNewOne) {
  FaultFileSystem disk(test_seed());
  must(disk.create_dirs("db"));
  const Manifest old{.next_file = 2};
  must(old.save(disk, "db"));
  disk.after_each([&](const FileOperation&) {
    const auto after = disk.copy_after_power_cut(PowerLoss::kSomeOfEach);
    EXPECT_THAT(must(Manifest::load(*after, "db")), testing::AnyOf(old, full_manifest()));
  });
  must(full_manifest().save(disk, "db"));
  EXPECT_EQ(must(Manifest::load(*disk.copy_after_power_cut(), "db")), full_manifest());
}

TEST(Manifest, OnlyADirectoryWithoutTablesCanDoWithoutOne) {
  FaultFileSystem disk(test_seed());
  EXPECT_EQ(must(Manifest::load(disk, "db")), Manifest());
  must(disk.create_dirs("db/cf-a"));
  must(disk.open("db/cf-a/wal-0.log", OpenMode::kUpdate));
  EXPECT_EQ(must(Manifest::load(disk, "db")), Manifest());

  must(disk.open("db/cf-a/7.klog", OpenMode::kUpdate));
  EXPECT_EQ(error_text(Manifest::load(disk, "db")),
            "invalid database: db holds tables but no MANIFEST");
  disk.fail_always(FaultFileSystem::on(FileOp::kOpen));
  EXPECT_EQ(error_text(Manifest::load(disk, "db")), "corruption: Input/output error");
}

}  // namespace
}  // namespace kelbrant::rivize
