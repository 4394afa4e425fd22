// Writes pack files. A pack is checked against the limits before anything is written, and at most
// one frame is in memory beside it.

#pragma once

#include <memory>
#include <span>
#include <string>

#include "base/files/file.h"
#include "pack/format/canonical_pack.h"
#include "pack/format/limits.h"
#include "pack/format/pack_error.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

class PackWriter {
 public:
  static constexpr int kDefaultLevel = 3;  // of zstd

  PackWriter(FileSystem& files, const PackLimits& limits, int level = kDefaultLevel)
      : files_(files), limits_(limits), level_(level) {}

  // Makes the file, or replaces it, and leaves it open and unsynced. After a failure it is gone.
  Result<std::unique_ptr<File>> write_pack(
      const std::string& path, const CanonicalPack& pack,
      std::span<const pb::PackAttestation> attestations = {}) const;

 private:
  FileSystem& files_;
  const PackLimits limits_;
  const int level_;
};

}  // namespace kelbrant::pack
