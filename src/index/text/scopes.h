// Gives each access tag of a shard's documents a small number, its scope, and totals the documents
// in each. Tags of packs have the higher numbers, so that everything else is one range.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include "graph/acl.h"
#include "graph/text/fields.h"
#include "index/text/posting_list.h"
#include "storage/ids.h"
#include "storage/values.h"

namespace kelbrant::index {

using storage::values::Corpus;

// The totals of each field.
using Corpora = std::array<Corpus, graph::fields::kNames.size()>;

class Scopes {
 public:
  // Makes a new scope for a new tag. Documents without a valid tag share one scope, which only
  // unrestricted callers see.
  uint32_t number_of(const std::optional<storage::AclTag>& tag);

  void add(uint32_t scope, uint8_t field, uint32_t length);
  void remove(uint32_t scope, uint8_t field, uint32_t length);

  // The scopes that a caller may see, in ascending order, and their totals.
  struct Visible {
    std::vector<ScopeRange> scopes;
    Corpora corpora;
  };
  Visible visible(const graph::AclFilter& filter) const;

 private:
  static constexpr uint32_t kFirstPack = 0x8000'0000;
  static constexpr uint32_t kUntagged = 0xffff'fffe;

  Corpora& class_of(uint32_t scope);

  std::unordered_map<storage::AclTag, uint32_t> numbers_;
  std::array<uint32_t, 2> next_ = {0, kFirstPack};
  // By scope and field, for those that have documents.
  std::unordered_map<uint64_t, Corpus> corpora_;
  // The sums of `corpora_` for groups and contents, for packs, and for documents without a tag.
  Corpora unpacked_;
  Corpora packed_;
  Corpora untagged_;
};

}  // namespace kelbrant::index
