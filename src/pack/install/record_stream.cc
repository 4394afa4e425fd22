#include "pack/install/record_stream.h"

namespace kelbrant::pack {

InstallResult<InstallRecordStream> InstallRecordStream::open(
    FileSystem& files, const PersistedStagedArtifact& artifact, std::optional<ItemKind> kind) {
  auto file = files.open(artifact.path, OpenMode::kRead);
  if (!file) return fail(pb::PackErrorCode::kInstallIncomplete);
  auto reader = PackReader::open(**file, artifact.limits);
  if (!reader) return fail(unreadable(reader.error()));
  return InstallRecordStream(std::move(*file), std::move(*reader), kind);
}

InstallResult<std::optional<LogicalRecord>> InstallRecordStream::next() {
  while (reader_) {
    while (next_item_ < frame_.items.size()) {
      const PackItem& item = frame_.items[next_item_++];
      const bool is_record = item.kind() == ItemKind::kNode || item.kind() == ItemKind::kEdge;
      if (kind_ ? item.kind() == *kind_ : is_record) return item.decode_record();
    }
    auto frame = reader_->next_frame();
    if (!frame) return fail(unreadable(frame.error()));
    next_item_ = 0;
    if (*frame) {
      frame_ = std::move(**frame);
      continue;
    }
    frame_ = {};
    if (const auto whole = std::move(*reader_).finish(); !whole) {
      return fail(unreadable(whole.error()));
    }
    reader_.reset();
  }
  return std::nullopt;
}

}  // namespace kelbrant::pack
