#include "service/reembed/outdated_vectors.h"

#include <utility>

#include "graph/builtins/vector_kinds.h"
#include "graph/records.h"
#include "storage/keys.h"
#include "storage/scan.h"

namespace kelbrant::service {
namespace {

using storage::AclTag;
using storage::Cf;
using storage::Uuid16;
using storage::Walk;

constexpr size_t kMaxTextBytes = 1 << 20;  // of one page, unless a single text has more

bool is_outdated(const VectorSet& vectors, ByteView vector) {
  return vector.size() != vectors.dimension * sizeof(float);
}

// Nobody may change the records of a pack, nor one whose tag is damaged.
bool is_writable(ByteView stored_tag) {
  const auto tag = AclTag::from_bytes(stored_tag);
  return tag && tag->kind != AclTag::Kind::kPackScope;
}

// A node and an edge can have the same uuid. A vector that either of them owns for a pack is the
// pack's.
Result<std::optional<std::string>> writable_text(rivize::Txn& txn, const VectorSet& vectors,
                                                 const Uuid16& element) {
  auto node = TRY(graph::get_node(txn, vectors.store, vectors.shard, element));
  auto edge = TRY(graph::get_edge(txn, vectors.store, vectors.shard, element));
  if ((node && !is_writable(node->acl_tag)) || (edge && !is_writable(edge->acl_tag))) {
    return std::nullopt;
  }
  std::string text;
  if (vectors.kind == graph::kNameVectors) {
    if (node) text = std::move(node->name);
  } else if (edge) {
    text = std::move(edge->fact.empty() ? edge->name : edge->fact);
  }
  return text.empty() ? std::nullopt : std::optional(std::move(text));
}

}  // namespace

Result<std::optional<std::string>> outdated_text(rivize::Txn& txn, const VectorSet& vectors,
                                                 const Uuid16& element) {
  const auto key = storage::keys::vec_key(vectors.shard, vectors.kind, element);
  const auto vector = TRY(txn.find(vectors.store[Cf::kVVec], key));
  if (!vector || !is_outdated(vectors, *vector)) return std::nullopt;
  return writable_text(txn, vectors, element);
}

Result<std::vector<OutdatedVector>> find_outdated(rivize::Txn& txn, const VectorSet& vectors,
                                                  std::optional<Uuid16> after, size_t limit) {
  namespace keys = storage::keys;
  const storage::Key prefix = keys::vec_prefix(vectors.shard, vectors.kind);
  const storage::Key start = after ? keys::vec_key(vectors.shard, vectors.kind, *after) : prefix;
  std::vector<OutdatedVector> found;
  size_t text_bytes = 0;
  TRY(storage::scan_prefix_after(txn, vectors.store[Cf::kVVec], prefix, start,
                                 [&](ByteView key, ByteView vector) -> Result<Walk> {
                                   const auto element = keys::trailing_uuid(key);
                                   if (!element || !is_outdated(vectors, vector))
                                     return Walk::kContinue;
                                   auto text = TRY(writable_text(txn, vectors, *element));
                                   if (!text) return Walk::kContinue;
                                   text_bytes += text->size();
                                   found.push_back({*element, std::move(*text)});
                                   return found.size() < limit && text_bytes < kMaxTextBytes
                                              ? Walk::kContinue
                                              : Walk::kStop;
                                 }));
  return found;
}

}  // namespace kelbrant::service
