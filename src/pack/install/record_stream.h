// The records of a pack file that waits to be installed, one at a time, so that no pack is ever
// held whole.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/files/file.h"
#include "pack/fault.h"
#include "pack/format/item.h"
#include "pack/format/limits.h"
#include "pack/format/reader.h"
#include "pack/install/staging.h"

namespace kelbrant::pack {

// The error for a verified file that can no longer be read: an I/O error may pass, but any other
// means that the file is corrupt.
inline PackInstallError unreadable(const PackError& error) {
  return error.kind() == PackError::kIo ? pb::PackErrorCode::kInstallIncomplete
                                        : pb::PackErrorCode::kDigestMismatch;
}

class InstallRecordStream {
 public:
  // Those of one kind, or all of them. An install writes the nodes before the edges, and so reads
  // the file once for each.
  static InstallResult<InstallRecordStream> open(FileSystem& files,
                                                 const PersistedStagedArtifact& artifact,
                                                 std::optional<ItemKind> kind = {});

  // In the order of the file; nothing after the last, when the whole file has been verified.
  InstallResult<std::optional<LogicalRecord>> next();

 private:
  InstallRecordStream(std::unique_ptr<File> file, PackReader reader, std::optional<ItemKind> kind)
      : file_(std::move(file)), reader_(std::move(reader)), kind_(kind) {}

  std::unique_ptr<File> file_;
  std::optional<PackReader> reader_;  // until the file's end
  std::optional<ItemKind> kind_;
  DecodedFrame frame_;
  size_t next_item_ = 0;
};

}  // namespace kelbrant::pack
