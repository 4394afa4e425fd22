// Who may see what. The reads of this room return records whatever their tags: their callers test.

#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <variant>

#include <roaring/roaring.hh>

#include "base/bytes.h"
#include "storage/ids.h"

namespace kelbrant::graph {

// Whether a caller with these tags may see a record whose `acl_tag` is `stored`. A caller without
// a list sees everything; one with a list never sees a record whose tag is improper.
inline bool acl_admits_tag(std::optional<std::span<const storage::AclTag>> allowed,
                           ByteView stored) {
  if (!allowed) return true;
  const auto tag = storage::AclTag::from_bytes(stored);
  return tag && std::ranges::find(*allowed, *tag) != allowed->end();
}

// Which vectors a statement or a search may see. It travels with the execution context to the
// vector index.
struct AclFilter {
  struct Unrestricted {};
  // Everything but the records of installed packs.
  struct NonPack {};
  struct VectorIds {
    Roaring allowed;
  };

  std::variant<Unrestricted, NonPack, VectorIds> scope;
};

}  // namespace kelbrant::graph
