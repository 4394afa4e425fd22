// The items of a pack that is being put together. Each is in canonical form.

#pragma once

#include <vector>

#include "base/bytes.h"
#include "pack/format/item.h"
#include "pack/format/pack_error.h"
#include "pack/format/payload.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

class PackContent {
 public:
  PackContent() = default;
  PackContent(PackContent&&) = default;
  PackContent& operator=(PackContent&&) = default;

  // In any order; they are brought into canonical form.
  Result<> add(pb::PackNode node) { return add_message(node); }
  Result<> add(pb::PackEdge edge) { return add_message(edge); }
  Result<> add(pb::PackCitation citation) { return add_message(citation); }
  Result<> add(pb::PackEvidence evidence) { return add_message(evidence); }

  // Adds a frame that was read, whose items must be canonical already. Attestations are ignored.
  Result<> add(DecodedFrame frame);

  // Orders each kind by id, and refuses ids that occur twice. Tells whether anything moved.
  Result<bool> sort();

  // Fails if a record or evidence refers to an item that is missing. Call `sort` first.
  Result<> check_references() const;

  const std::vector<PackItem>& records() const { return records_; }
  const std::vector<PackItem>& citations() const { return citations_; }
  const std::vector<PackItem>& evidence() const { return evidence_; }

 private:
  template <typename M>
  Result<> add_message(M& message);
  std::vector<PackItem>& list_of(ItemKind kind);

  std::vector<PackItem> records_, citations_, evidence_;
  std::vector<Buffer> memory_;  // of the items
};

}  // namespace kelbrant::pack
