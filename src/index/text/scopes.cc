#include "index/text/scopes.h"

#include <algorithm>

namespace kelbrant::index {
namespace {

using graph::AclFilter;
using storage::AclTag;

uint64_t key_of(uint32_t scope, uint8_t field) { return uint64_t{scope} << 8 | field; }

void add_to(Corpora& sums, const Corpora& more) {
  for (size_t field = 0; field < graph::fields::kNames.size(); ++field) {
    sums[field].doc_count += more[field].doc_count;
    sums[field].total_len += more[field].total_len;
  }
}

}  // namespace

uint32_t Scopes::number_of(const std::optional<AclTag>& tag) {
  if (!tag) return kUntagged;
  const auto [place, is_new] = numbers_.try_emplace(*tag);
  if (is_new) place->second = next_[tag->kind == AclTag::Kind::kPackScope]++;
  return place->second;
}

Corpora& Scopes::class_of(uint32_t scope) {
  if (scope == kUntagged) return untagged_;
  return scope < kFirstPack ? unpacked_ : packed_;
}

void Scopes::add(uint32_t scope, uint8_t field, uint32_t length) {
  for (Corpus* corpus : {&corpora_[key_of(scope, field)], &class_of(scope)[field]}) {
    ++corpus->doc_count;
    corpus->total_len += length;
  }
}

void Scopes::remove(uint32_t scope, uint8_t field, uint32_t length) {
  const auto own = corpora_.find(key_of(scope, field));
  for (Corpus* corpus : {&own->second, &class_of(scope)[field]}) {
    --corpus->doc_count;
    corpus->total_len -= length;
  }
  if (own->second.doc_count == 0) corpora_.erase(own);
}

Scopes::Visible Scopes::visible(const AclFilter& filter) const {
  Visible visible{.scopes = {}, .corpora = {}};
  if (const auto* tags = std::get_if<AclFilter::Tags>(&filter.scope)) {
    for (const AclTag& tag : *tags) {
      const auto found = numbers_.find(tag);
      if (found != numbers_.end()) visible.scopes.push_back({found->second, found->second});
    }
    std::ranges::sort(visible.scopes, {}, &ScopeRange::first);
    const auto repeated = std::ranges::unique(visible.scopes, {}, &ScopeRange::first);
    visible.scopes.erase(repeated.begin(), repeated.end());
    for (const ScopeRange& scope : visible.scopes) {
      for (uint8_t field = 0; field < graph::fields::kNames.size(); ++field) {
        const auto corpus = corpora_.find(key_of(scope.first, field));
        if (corpus == corpora_.end()) continue;
        visible.corpora[field].doc_count += corpus->second.doc_count;
        visible.corpora[field].total_len += corpus->second.total_len;
      }
    }
    return visible;
  }

  visible.corpora = unpacked_;
  if (std::holds_alternative<AclFilter::NonPack>(filter.scope)) {
    visible.scopes = {{0, kFirstPack - 1}};
  } else {
    visible.scopes = {{0, kUntagged}};
    add_to(visible.corpora, packed_);
    add_to(visible.corpora, untagged_);
  }
  return visible;
}

}  // namespace kelbrant::index
