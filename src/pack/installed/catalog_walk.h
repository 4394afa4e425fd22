// A walk over the cluster's catalog of packs, round after round, that goes on where it was when the
// node restarts. A round ends at the pack that was the last when it began; those that are added
// meanwhile wait for the next one.
//
// The checkpoint is written before a pack is worked on, so one that crashes the process is not
// tried again before the next round. docs/packs.md shows the file.

#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/files/file.h"
#include "pack/fault.h"
#include "pack/install/catalog.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

struct ReconcileCheckpoint {
  std::optional<Bytes> cursor;     // the last pack that was taken up in this round
  std::optional<Bytes> cycle_end;  // the pack at which the round ends

  Bytes encode() const;
  // Nothing for bytes that are damaged in any way.
  static std::optional<ReconcileCheckpoint> decode(ByteView bytes);

  bool operator==(const ReconcileCheckpoint&) const = default;
};

// For one thread at a time.
class ReconcileCatalog {
 public:
  static constexpr std::string_view kFileName = ".reconcile-checkpoint-v1";

  // Starts anew if the file in this directory is missing or damaged.
  ReconcileCatalog(PackCatalog catalog, const std::string& dir,
                   FileSystem& files = FileSystem::real());

  // A failure of either function below leaves the checkpoint unchanged.

  // The packs after the checkpoint's cursor, in the order of their CIDs. An empty page ends a
  // round, or there are no packs.
  InstallResult<std::vector<pb::InstalledPack>> next_page(size_t page_size);

  // To be called before anything is done about a pack of the page.
  InstallResult<> advance_before_action(ByteView cid);

 private:
  InstallResult<> move_to(ReconcileCheckpoint next);

  const PackCatalog catalog_;
  const std::string path_;
  FileSystem& files_;
  ReconcileCheckpoint at_;
};

}  // namespace kelbrant::pack
