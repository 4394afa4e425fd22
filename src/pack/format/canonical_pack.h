// A whole pack in memory: the manifest, and the items as their canonical bytes. Equal packs are
// written to equal files.

#pragma once

#include <span>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "base/hash/cid.h"
#include "pack/format/content.h"
#include "pack/format/limits.h"
#include "pack/format/pack_error.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

class CanonicalPack {
 public:
  // For a new pack. Of the manifest only the author's part is used: the counts, the frames and the
  // digest follow from the content.
  static Result<CanonicalPack> normalize(pb::PackManifest manifest, PackContent content,
                                         const PackLimits& limits);

  // For a pack that was read, which must be in canonical form already.
  static Result<CanonicalPack> from_wire(pb::PackManifest manifest, PackContent content);

  const pb::PackManifest& manifest() const { return manifest_; }
  const pb::PackManifestCore& core() const { return *manifest_.core; }
  const std::vector<PackItem>& records() const { return content_.records(); }
  const std::vector<PackItem>& citations() const { return content_.citations(); }
  const std::vector<PackItem>& evidence() const { return content_.evidence(); }

  Cid semantic_cid() const;

  // Fails if a reader with these limits would refuse the pack.
  Result<> validate_profile(const PackLimits& limits) const;

  // Hands over each frame with its items, in file order.
  using Visit = FunctionRef<Result<>(const pb::PackFrameDescriptor&, std::span<const PackItem>)>;
  Result<> for_each_frame(Visit visit) const;

 private:
  CanonicalPack(pb::PackManifest manifest, PackContent content)
      : manifest_(std::move(manifest)), content_(std::move(content)) {}

  pb::PackManifest manifest_;
  PackContent content_;
};

// Cuts sorted content into frames of at most 1,024 items.
Result<std::vector<pb::PackFrameDescriptor>> plan_content_frames(const PackContent& content,
                                                                 const PackLimits& limits);

}  // namespace kelbrant::pack
