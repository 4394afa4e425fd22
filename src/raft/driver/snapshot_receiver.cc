#include "raft/driver/snapshot_receiver.h"

#include <utility>

#include "raft/driver/snapshot_image.h"

namespace kelbrant::raft {

void SnapshotReceiver::begin(core::Message message) {
  if (held_) return;
  const Outcome<ServedImage> served =
      image_of(*message.snapshot, member_.group, SnapshotOrigin::kReceived);
  if (!served) return member_.log(": {}", served.error().message());

  // Names this member as the one that serves the image: once it leads, the present one may be gone.
  message.snapshot = std::make_shared<const core::Snapshot>(
      snapshot_of({served->image, member_.node}, message.snapshot->meta.conf));
  held_ = std::move(message);
  auto worker = Thread::try_start(
      fmt::format("dod-fetch-{}-{}", member_.group, member_.node), [this, served = *served] {
        driver_.post(msg::ImageFetched{stage(served.image, served.serving_node)});
      });
  if (worker) {
    worker_ = *std::move(worker);
  } else {
    held_.reset();  // the leader sends it again
    member_.log(": no thread to fetch an image: {}", worker.error().message());
  }
}

std::optional<SnapshotReceiver::Staged> SnapshotReceiver::finish(msg::ImageFetched fetched) {
  core::Message message = *std::exchange(held_, std::nullopt);
  if (fetched.image) return Staged{std::move(message), std::move(*fetched.image)};
  member_.log(": {}", fetched.image.error().message());
  return std::nullopt;
}

Outcome<Lease> SnapshotReceiver::stage(const SnapshotDescriptor& image, NodeId serving_node) const {
  if (Outcome<Lease> already_here = verified(image)) return already_here;
  TRY(fetcher_.fetch(image, serving_node, stop_.get_token()));
  return verified(image);
}

Outcome<Lease> SnapshotReceiver::verified(const SnapshotDescriptor& image) const {
  constexpr std::string_view kWhat = "digest fetched snapshot";
  Lease lease = TRY(in_context(kWhat, snapshots_.begin_read(image.snapshot_id)));
  const ImageDigest found = TRY(in_context(kWhat, snapshots_.staged_digest(image.snapshot_id)));
  if (found == image.content) return lease;
  return fail(Failure{
      fmt::format("fetched snapshot {} failed verification: {} bytes (want {}), digest mismatch {}",
                  image.snapshot_id, found.byte_len, image.content.byte_len,
                  found.digest != image.content.digest)});
}

}  // namespace kelbrant::raft
