// What a vector search is asked for, and what it answers.

#pragma once

#include <cstdint>
#include <span>

#include "base/function_ref.h"
#include "storage/ids.h"

namespace kelbrant::index {

using storage::AclTag;
using storage::Uuid16;

struct VectorHit {
  Uuid16 uuid;
  float similarity;

  bool operator==(const VectorHit&) const = default;
};

// Whether a hit counts. Called only for those that would be among the results. The index is not
// locked meanwhile, so a slow answer keeps nobody else waiting.
using Admit = FunctionRef<bool(const Uuid16& element)>;

struct VectorQuery {
  std::span<const float> vector;
  uint64_t k = 0;
  // How many candidates a search keeps: more make it more accurate, and slower.
  uint64_t ef = 200;
};

}  // namespace kelbrant::index
