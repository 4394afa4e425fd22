// Packs to test with, and files that lie in memory.

#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/files/file.h"
#include "base/random.h"
#include "pack/format/canonical_pack.h"
#include "pack/format/diff/diff.h"
#include "pack/format/writer.h"

namespace kelbrant::pack {

// A file with these bytes, for reading only.
class BytesFile final : public File {
 public:
  explicit BytesFile(ByteView bytes) : bytes_(bytes) {}

  IoResult<size_t> read_at(uint64_t offset, std::span<char> buffer) const override;
  IoResult<> write_at(uint64_t, ByteView) override { return refused(); }
  IoResult<uint64_t> size() const override { return bytes_.size(); }
  IoResult<> truncate(uint64_t) override { return refused(); }
  IoResult<> sync_data() override { return refused(); }
  IoResult<> sync() override { return refused(); }
  void start_writeback(uint64_t, uint64_t) override {}
  IoResult<bool> try_lock(Lock) override { return false; }
  IoResult<> close() override { return {}; }

 private:
  static std::unexpected<IoError> refused() { return fail(IoError::from_errno(EROFS)); }

  const ByteView bytes_;
};

// An id of 16 bytes that ends in the number.
Bytes id_of(uint64_t number);

// Version 1.0.0 under MIT, and nothing else.
pb::PackManifest plain_manifest();

// The items of a pack, as an exporter has them.
struct Sample {
  std::vector<pb::PackNode> nodes;
  std::vector<pb::PackEdge> edges;
  std::vector<pb::PackCitation> citations;
  std::vector<pb::PackEvidence> evidence;

  // Of all kinds, with values of all kinds, and with references that hold.
  static Sample random(Random& random, size_t nodes);

  Result<CanonicalPack> pack(pb::PackManifest manifest = plain_manifest(),
                             const PackLimits& limits = {}) const;
};

// The file of the pack.
Result<Bytes> write_to_bytes(const CanonicalPack& pack,
                             std::span<const pb::PackAttestation> attestations = {},
                             const PackLimits& limits = {}, int level = PackWriter::kDefaultLevel);

// A file whose one frame holds these bytes, which need be no such items, and that is in order
// around them. `compressed` may take the place of the right zstd frame. One record is a node.
Bytes file_of_payload(ByteView payload, uint64_t count,
                      pb::PackFrameKind kind = pb::PackFrameKind::kRecords,
                      ByteView compressed = {});

// Whether all texts of the diff are UTF-8 and as short as they must be.
bool is_bounded(const pb::PackDiff& diff, const PackDiffLimits& limits);

// All that a pack consists of, to compare.
std::vector<Bytes> parts_of(const CanonicalPack& pack);

}  // namespace kelbrant::pack
