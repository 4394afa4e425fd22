#include "pack/format/content.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/text/hex.h"
#include "pack/format/canonical_form.h"
#include "pack/format/wire_fields.h"

namespace kelbrant::pack {
namespace {

using enum PackError::Kind;

// Items are small, so many share a piece of memory.
constexpr size_t kMemoryPiece = 64 << 10;

Result<bool> sort_items(std::string_view name, std::vector<PackItem>& items) {
  const bool sorted = std::ranges::is_sorted(items, {}, &PackItem::local_id);
  if (!sorted) std::ranges::stable_sort(items, {}, &PackItem::local_id);
  const auto twice = std::ranges::adjacent_find(items, {}, &PackItem::local_id);
  if (twice != items.end()) return refuse<kDuplicate>(name, to_hex(twice->local_id()));
  return !sorted;
}

template <typename M>
Result<> check_form(std::string_view name, const PackItem& item) {
  TRY(require_canonical(name, item.decode<M>()));
  return {};
}

Result<> check_form(const PackItem& item) {
  switch (item.kind()) {
    case ItemKind::kNode:
      return check_form<pb::PackNode>("records", item);
    case ItemKind::kEdge:
      return check_form<pb::PackEdge>("records", item);
    case ItemKind::kCitation:
      return check_form<pb::PackCitation>("citations", item);
    case ItemKind::kEvidence:
      return check_form<pb::PackEvidence>("evidence", item);
  }
  return {};
}

const PackItem* find(const std::vector<PackItem>& items, ByteView id) {
  const auto found = std::ranges::lower_bound(items, id, {}, &PackItem::local_id);
  return found != items.end() && found->local_id() == id ? &*found : nullptr;
}

}  // namespace

std::vector<PackItem>& PackContent::list_of(ItemKind kind) {
  if (kind == ItemKind::kCitation) return citations_;
  return kind == ItemKind::kEvidence ? evidence_ : records_;
}

template <typename M>
Result<> PackContent::add_message(M& message) {
  TRY(make_canonical(message));
  const Bytes bytes = wire::encode(message);
  if (memory_.empty() || memory_.back().capacity() - memory_.back().size() < bytes.size()) {
    memory_.emplace_back().reserve(std::max(kMemoryPiece, bytes.size()));
  }
  Buffer& piece = memory_.back();
  const size_t start = piece.size();
  piece.insert(piece.end(), bytes.begin(), bytes.end());
  list_of(kItemKind<M>).emplace_back(kItemKind<M>, ByteView(&piece[start], bytes.size()));
  return {};
}

template Result<> PackContent::add_message(pb::PackNode&);
template Result<> PackContent::add_message(pb::PackEdge&);
template Result<> PackContent::add_message(pb::PackCitation&);
template Result<> PackContent::add_message(pb::PackEvidence&);

Result<> PackContent::add(DecodedFrame frame) {
  for (const PackItem& item : frame.items) {
    TRY(check_form(item));
    list_of(item.kind()).push_back(item);
  }
  if (!frame.items.empty()) memory_.push_back(std::move(frame.payload));
  return {};
}

Result<bool> PackContent::sort() {
  const bool records = TRY(sort_items("records.local_id", records_));
  const bool citations = TRY(sort_items("citations.local_id", citations_));
  const bool evidence = TRY(sort_items("evidence.local_id", evidence_));
  return records || citations || evidence;
}

Result<> PackContent::check_references() const {
  const auto check_citation = [&](ByteView id) -> Result<> {
    if (!find(citations_, id)) return fail(PackError::dangling<kDanglingCitation>(id));
    return {};
  };
  for (const PackItem& record : records_) {
    const bool is_edge = record.kind() == ItemKind::kEdge;
    WireFields fields(record.bytes());
    while (fields.next()) {
      if (is_edge && (fields.has_content(2) || fields.has_content(3))) {
        const PackItem* const end = find(records_, fields.content());
        if (!end || end->kind() != ItemKind::kNode) {
          return fail(PackError::dangling<kDanglingEdgeEndpoint>(fields.content()));
        }
      }
      if (fields.has_content(is_edge ? 12 : 7)) TRY(check_citation(fields.content()));
    }
  }
  for (const PackItem& item : evidence_) {
    WireFields fields(item.bytes());
    while (fields.next()) {
      if (fields.has_content(2)) TRY(check_citation(fields.content()));
    }
  }
  return {};
}

}  // namespace kelbrant::pack
