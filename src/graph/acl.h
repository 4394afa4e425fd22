// Which vectors a statement or a search may see. It travels with the execution context to the
// vector index; the reads of this room do not consult it.

#pragma once

#include <variant>

#include <roaring/roaring.hh>

namespace kelbrant::graph {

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
