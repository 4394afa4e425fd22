// The access tags of a shard's documents, each as a small number, and how much text each of them
// holds. Tags of packs have the higher numbers, so that everything else is one range.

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

// Of each field.
using Corpora = std::array<Corpus, graph::fields::kNames.size()>;

class Scopes {
 public:
  // Makes a new one for a new tag. Documents without a proper tag share one of their own, which
  // only those see who see everything.
  uint32_t number_of(const std::optional<storage::AclTag>& tag);

  void add(uint32_t scope, uint8_t field, uint32_t length);
  void remove(uint32_t scope, uint8_t field, uint32_t length);

  // What a caller may see, in ascending order, and how much that is.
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
  // The sums of those of groups and contents, of packs, and without a tag.
  Corpora unpacked_;
  Corpora packed_;
  Corpora untagged_;
};

}  // namespace kelbrant::index
