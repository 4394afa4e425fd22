#include "graph/text/scope_bitmaps.h"

#include <algorithm>
#include <utility>

#include "graph/ascending_lookup.h"
#include "graph/text/bm25.h"
#include "storage/keys.h"
#include "storage/scan.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

using storage::AclTag;
using storage::Cf;
using storage::Uuid16;
namespace keys = storage::keys;

}  // namespace

const Roaring* Bm25ScopeBitmaps::bitmap(AclTag tag) const {
  const auto found = bitmaps_.find(tag);
  return found == bitmaps_.end() ? nullptr : &found->second;
}

Roaring Bm25ScopeBitmaps::union_non_pack() const {
  std::vector<const Roaring*> parts;
  for (const auto& [tag, bitmap] : bitmaps_) {
    if (tag.kind != AclTag::Kind::kPackScope) parts.push_back(&bitmap);
  }
  return parts.empty() ? Roaring() : Roaring::fastunion(parts.size(), parts.data());
}

std::optional<uint32_t> Bm25ScopeBitmaps::docid(const Uuid16& element) const {
  const auto found = std::ranges::lower_bound(elements_, element, {}, &Element::uuid);
  if (found == elements_.end() || found->uuid != element) return std::nullopt;
  return found->docid;
}

void Bm25ScopeBitmaps::Builder::insert(AclTag tag, const Uuid16& element, uint32_t docid) {
  INVARIANT(scopes_.elements_.empty() || scopes_.elements_.back().uuid < element,
            "scope bitmaps take elements in ascending order");
  scopes_.elements_.push_back({element, docid});

  if (pages_.size() <= docid / kPageSize) pages_.resize(docid / kPageSize + 1);
  std::vector<Roaring*>& page = pages_[docid / kPageSize];
  page.resize(kPageSize);
  page[docid % kPageSize] = &scopes_.bitmaps_[tag];
}

Bm25ScopeBitmaps Bm25ScopeBitmaps::Builder::finish() && {
  for (size_t page = 0; page < pages_.size(); ++page) {
    for (size_t slot = 0; slot < pages_[page].size(); ++slot) {
      if (Roaring* bitmap = pages_[page][slot]) bitmap->add(page * kPageSize + slot);
    }
  }
  return std::move(scopes_);
}

Result<Bm25ScopeBitmaps> build_bm25_scope_bitmaps(const storage::Store& store, uint32_t shard) {
  rivize::Txn txn = store.begin();
  AscendingLookup nodes(txn, store[Cf::kGNode], keys::shard_prefix(shard));
  AscendingLookup edges(txn, store[Cf::kGEdge], keys::shard_prefix(shard));
  const auto tag_of = [&](ByteView key) -> Result<std::optional<AclTag>> {
    if (const auto node = TRY(nodes.find(key))) return acl_tag_in<pb::NodeAccessProjection>(*node);
    if (const auto edge = TRY(edges.find(key))) return acl_tag_in<pb::EdgeAccessProjection>(*edge);
    return std::nullopt;
  };

  Bm25ScopeBitmaps::Builder builder;
  rivize::Iterator rows =
      storage::prefix_iterator(txn, store[Cf::kDDocid], keys::docid_forward_prefix(shard));
  for (rows.seek_to_first(); rows.valid(); rows.next()) {
    const std::optional<Uuid16> element = keys::docid_uuid_from_key(rows.key());
    if (!element) continue;
    const uint32_t docid = TRY(parse_docid(rows.value()));
    if (const auto tag = TRY(tag_of(keys::uuid_key(shard, *element)))) {
      builder.insert(*tag, *element, docid);
    }
  }
  if (!rows.status()) return fail(GraphError::malformed("d_docid forward scan"));
  return std::move(builder).finish();
}

}  // namespace kelbrant::graph
