#include "raft/driver/snapshot_image.h"

#include <utility>

#include <fmt/core.h>

#include "base/text/text.h"
#include "wire/codec.h"

namespace kelbrant::raft {

core::Snapshot snapshot_of(const ServedImage& served, ConfState conf) {
  return {.meta = {std::move(conf), served.image.last.index, served.image.last.term},
          .data = wire::encode(served.image.to_proto(served.serving_node))};
}

Outcome<ServedImage> image_of(const core::Snapshot& snapshot, GroupId group,
                              SnapshotOrigin origin) {
  const bool stored = origin == SnapshotOrigin::kStored;
  const auto proto = TRY(in_context(
      stored ? "stored snapshot descriptor is undecodable" : "undecodable snapshot descriptor",
      wire::decode<pb::RaftSnapshotDescriptor>(snapshot.data)));

  const std::string_view name = stored ? "stored snapshot descriptor" : "snapshot descriptor";
  std::optional<SnapshotDescriptor> image = SnapshotDescriptor::from_proto(proto);
  if (!image) return fail(Failure{fmt::format("{} has a malformed digest", name)});

  const LogId last{snapshot.meta.index, snapshot.meta.term};
  const std::string id = SnapshotStore::id_for(group, last);
  if (image->snapshot_id != id || image->shard_id != group || image->last != last) {
    return fail(Failure{
        fmt::format("{} {} does not fit snapshot {}", name, quoted_text(image->snapshot_id), id)});
  }
  return ServedImage{std::move(*image), proto.serving_node};
}

}  // namespace kelbrant::raft
