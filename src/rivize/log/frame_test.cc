#include "rivize/log/frame.h"

#include <string>

#include "base/hash/hash.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"

namespace kelbrant::rivize {
namespace {

Bytes framed(ByteView payload) {
  Bytes frame;
  append_le<uint32_t>(frame, payload.size());
  append_le(frame, crc32(payload));
  return frame.append(payload);
}

Bytes encoded(const RecordRef& record) {
  Bytes bytes;
  append_record(bytes, record);
  return bytes;
}

// The keys of all records that are replayed, in one string, with a '!' if the log is cut off.
Bytes replayed_keys(ByteView log) {
  FaultFileSystem disk(0);
  const auto file = must(disk.open("log", OpenMode::kReplace));
  must(file->write_at(0, log));
  Bytes keys;
  const FramesRead frames = must(read_frames(*file, [&](std::span<const RecordRef> records) {
    for (const RecordRef& record : records) keys += record.key;
  }));
  return frames.is_cut_off ? keys + '!' : keys;
}

TEST(LogFrame, HoldsItsRecordsBehindLengthAndChecksum) {
  Bytes log = "before";
  FrameBuilder frame(log);
  frame.add({"k", "v", 5});
  frame.add({.key = "d", .seq = 6, .expiry = -1, .tombstone = true}, "p");
  frame.finish();
  EXPECT_EQ(log, "before" + framed(hex_bytes("00 01 01 05 6b 76  03 02 00 06 01 70 64")));
}

TEST(LogFrame, ReplayEndsAtTheFirstThatIsNotWhole) {
  const Bytes first = framed(encoded({"a", "v", 1}) + encoded({"b", "v", 2}));
  const Bytes middle = framed(encoded({"c", "v", 3}));
  const Bytes last = framed(encoded({"d", Bytes(3 << 20, 'v'), 4})) + framed(encoded({"e", "", 5}));
  Bytes flipped = middle;
  flipped.back() ^= 1;
  EXPECT_EQ(replayed_keys(first + middle + last), "abcde");
  EXPECT_EQ(replayed_keys(first + Bytes(3 << 20, '\0')), "ab");  // filled ahead

  const std::pair<std::string, Bytes> endings[] = {
      {"half a header", middle.substr(0, 5)},
      {"half a payload", middle.substr(0, middle.size() - 1)},
      {"a flipped bit", flipped + last},
      {"a page that never arrived", Bytes(4096, '\0') + last},
      {"an absurd length", hex_bytes("ffffffff 00000000") + last},
      {"a second record that is cut off", framed(encoded({"c", "v", 3}) + "\x01\x09") + last},
  };
  for (const auto& [name, ending] : endings)
    EXPECT_EQ(replayed_keys(first + ending), "ab!") << name;
}

}  // namespace
}  // namespace kelbrant::rivize
