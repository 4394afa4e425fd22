#include "graph/text/scope_bitmaps.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

#include "graph/text/bm25.h"
#include "graph/types.h"
#include "storage/scan.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {

// Joins the docids with the nodes and then with the edges. All three lie in uuid order, so each is
// one plain scan.
class ScopeBuilder {
 public:
  ScopeBuilder(const Store& store, uint32_t shard)
      : store_(store), shard_(shard), txn_(store.begin()) {}

  Result<Bm25ScopeBitmaps> build() && {
    TRY(read_docids());
    TRY(read_tags<pb::NodeTagProjection>(Cf::kGNode));
    TRY(read_tags<pb::EdgeTagProjection>(Cf::kGEdge));
    fill_bitmaps();
    return std::move(built_);
  }

 private:
  static constexpr uint32_t kNoRecord = std::numeric_limits<uint32_t>::max();
  static constexpr uint32_t kNoTag = kNoRecord - 1;

  Result<> read_docids() {
    rivize::Iterator rows =
        storage::prefix_iterator(txn_, store_[Cf::kDDocid], keys::docid_forward_prefix(shard_));
    for (rows.seek_to_first(); rows.valid(); rows.next()) {
      const std::optional<Uuid16> uuid = keys::docid_uuid_from_key(rows.key());
      if (!uuid) continue;
      const uint32_t docid = TRY(parse_docid(rows.value()));
      built_.elements_.push_back({*uuid, docid, kNoRecord});
    }
    if (!rows.status()) return fail(GraphError::malformed("d_docid forward scan"));
    return {};
  }

  template <wire::Decodable Projection>
  Result<> read_tags(Cf family) {
    auto element = built_.elements_.begin();
    const auto end = built_.elements_.end();
    const auto join = [&](ByteView key, ByteView row) -> Result<storage::Walk> {
      const std::optional<Uuid16> uuid = keys::uuid_from_key(key);
      if (!uuid) return storage::Walk::kContinue;
      while (element != end && element->uuid < *uuid) ++element;
      if (element == end) return storage::Walk::kStop;
      if (element->uuid == *uuid && element->scope == kNoRecord) {
        element->scope = scope_of(TRY(wire::decode<Projection>(row)).acl_tag);
      }
      return storage::Walk::kContinue;
    };
    return storage::scan_prefix(txn_, store_[family], keys::shard_prefix(shard_), join);
  }

  uint32_t scope_of(ByteView stored_tag) {
    const auto tag = AclTag::from_bytes(stored_tag);
    if (!tag) return kNoTag;
    auto& [recent_tag, scope] = recent_[tag->id % recent_.size()];
    if (recent_tag != *tag) {
      recent_tag = *tag;
      scope = built_.scopes_.try_emplace(*tag, built_.scopes_.size()).first->second;
    }
    return scope;
  }

  // A bitmap grows cheaply only at its end, so the docids go through a table that orders them.
  void fill_bitmaps() {
    constexpr uint32_t kPageSize = 1 << 14;
    std::vector<std::vector<uint32_t>> pages;
    for (const auto& [uuid, docid, scope] : built_.elements_) {
      if (scope >= kNoTag) continue;
      if (pages.size() <= docid / kPageSize) pages.resize(docid / kPageSize + 1);
      std::vector<uint32_t>& page = pages[docid / kPageSize];
      page.resize(kPageSize, kNoTag);
      page[docid % kPageSize] = scope;
    }
    built_.bitmaps_.resize(built_.scopes_.size());
    for (size_t page = 0; page < pages.size(); ++page) {
      for (size_t slot = 0; slot < pages[page].size(); ++slot) {
        const uint32_t scope = pages[page][slot];
        if (scope != kNoTag) built_.bitmaps_[scope].add(page * kPageSize + slot);
      }
    }
  }

  const Store& store_;
  const uint32_t shard_;
  rivize::Txn txn_;
  Bm25ScopeBitmaps built_;
  // Most records repeat a tag, and this finds it in a fraction of the hash map's time.
  std::array<std::pair<std::optional<AclTag>, uint32_t>, 1024> recent_;
};

const Roaring* Bm25ScopeBitmaps::bitmap(AclTag tag) const {
  const auto found = scopes_.find(tag);
  return found == scopes_.end() ? nullptr : &bitmaps_[found->second];
}

Roaring Bm25ScopeBitmaps::union_non_pack() const {
  std::vector<const Roaring*> parts;
  for (const auto& [tag, scope] : scopes_) {
    if (tag.kind != AclTag::Kind::kPackScope) parts.push_back(&bitmaps_[scope]);
  }
  return parts.empty() ? Roaring() : Roaring::fastunion(parts.size(), parts.data());
}

std::optional<uint32_t> Bm25ScopeBitmaps::docid(const Uuid16& element) const {
  const auto found = std::ranges::lower_bound(elements_, element, {}, &Element::uuid);
  if (found == elements_.end() || found->uuid != element || found->scope >= bitmaps_.size()) {
    return std::nullopt;
  }
  return found->docid;
}

Result<Bm25ScopeBitmaps> build_bm25_scope_bitmaps(const Store& store, uint32_t shard) {
  return ScopeBuilder(store, shard).build();
}

}  // namespace kelbrant::graph
