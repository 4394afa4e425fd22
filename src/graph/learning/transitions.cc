#include "graph/learning/transitions.h"

#include <algorithm>
#include <limits>
#include <set>

#include "base/retry.h"
#include "base/varint.h"
#include "graph/ascending_lookup.h"
#include "graph/rows.h"
#include "storage/scan.h"
#include "storage/values.h"
#include "wire/codec.h"

namespace kelbrant::graph {

Bytes encode_count(uint64_t count) { return storage::values::encode_varint(count); }

uint64_t decode_count(ByteView value) {
  uint64_t count = 0;
  return load_varint(value.data(), value.data() + value.size(), count) ? count : 0;
}

Result<uint64_t> get_p_trans(const ShardView& at, const Uuid16& from, const Uuid16& to) {
  const auto row = TRY(at.find(Cf::kPTrans, keys::p_trans_key(at.shard, from, to)));
  return row ? decode_count(*row) : 0;
}

Result<uint64_t> flush_p_trans(const Store& store, uint32_t shard,
                               std::span<const TransitionDelta> records) {
  return retry_conflicts([&]() -> Result<uint64_t> {
    rivize::Txn txn = store.begin();
    uint64_t written = 0;
    for (const auto& [from, to, delta] : records) {
      if (delta == 0) continue;
      const uint64_t count = TRY(get_p_trans({txn, store, shard}, from, to));
      const uint64_t room = std::numeric_limits<uint64_t>::max() - count;
      TRY(txn.put(store[Cf::kPTrans], keys::p_trans_key(shard, from, to),
                  encode_count(count + std::min(delta, room))));
      ++written;
    }
    if (written > 0) TRY(txn.commit());
    return written;
  });
}

Result<> forget_p_trans(const Store& store, uint32_t shard,
                        std::span<const std::pair<Uuid16, Uuid16>> pairs) {
  if (pairs.empty()) return {};
  return retry_conflicts([&]() -> Result<> {
    rivize::Txn txn = store.begin();
    for (const auto& [from, to] : pairs) {
      TRY(txn.remove(store[Cf::kPTrans], keys::p_trans_key(shard, from, to)));
    }
    TRY(txn.commit());
    return {};
  });
}

Result<std::vector<std::pair<Uuid16, Uuid16>>> changed_transitions(
    const Store& store, uint32_t shard, std::optional<rivize::Moment> since,
    const std::optional<std::pair<Uuid16, Uuid16>>& after, size_t limit) {
  std::vector<std::pair<Uuid16, Uuid16>> changed;
  rivize::Txn txn = store.begin();
  AscendingLookup replicated(txn, store[Cf::kPTransM], keys::p_trans_prefix(shard));
  const auto compare = [&](ByteView key, ByteView value) -> Result<storage::Walk> {
    const auto pair = keys::p_trans_from_to_from_key(key);
    const uint64_t count = decode_count(value);
    if (!pair || count == 0) return storage::Walk::kContinue;
    const auto copy = TRY(replicated.find(key));
    if (copy && decode_count(*copy) >= count) return storage::Walk::kContinue;
    changed.push_back(*pair);
    return changed.size() < limit ? storage::Walk::kContinue : storage::Walk::kStop;
  };
  const Key start =
      after ? keys::p_trans_key(shard, after->first, after->second) : keys::p_trans_prefix(shard);
  std::set<Bytes> counted;
  const auto note = [&](ByteView key) {
    if (key.starts_with(keys::p_trans_prefix(shard).view()) && key > start.view()) {
      counted.emplace(key);
    }
  };
  if (since && txn.keys_written_since(store[Cf::kPTrans], *since, note)) {
    for (const Bytes& key : counted) {
      const auto value = TRY(txn.find(store[Cf::kPTrans], key));
      if (value && TRY(compare(key, *value)) == storage::Walk::kStop) break;
    }
    return changed;
  }
  TRY(storage::scan_prefix_after(txn, store[Cf::kPTrans], keys::p_trans_prefix(shard), start,
                                 compare));
  return changed;
}

Result<std::vector<std::pair<Uuid16, uint64_t>>> p_trans_m_targets(const ShardView& at,
                                                                   const Uuid16& from) {
  std::vector<std::pair<Uuid16, uint64_t>> targets;
  const auto list = [&](ByteView key, ByteView value) {
    if (const auto pair = keys::p_trans_from_to_from_key(key)) {
      targets.emplace_back(pair->second, decode_count(value));
    }
  };
  TRY(storage::scan_prefix(at.txn, at.store[Cf::kPTransM],
                           keys::p_trans_from_prefix(at.shard, from), list));
  return targets;
}

Bytes encode_manifest(const pb::ContextManifest& manifest, uint64_t log_index) {
  return Key::of(log_index, wire::encode(manifest)).to_bytes();
}

uint64_t manifest_log_index(ByteView value) {
  return value.size() < sizeof(uint64_t) ? 0 : load_be<uint64_t>(value.data());
}

Result<std::optional<pb::ContextManifest>> get_context_manifest(const ShardView& at,
                                                                std::string_view group_id,
                                                                const Uuid16& session) {
  const Key key = keys::context_manifest_key(at.shard, storage::group_digest(group_id), session);
  const auto row = TRY(at.find(Cf::kContextManifest, key));
  if (!row) return std::nullopt;
  if (row->size() < sizeof(uint64_t)) return fail(malformed("context manifest"));
  return TRY(wire::decode<pb::ContextManifest>(row->substr(sizeof(uint64_t))));
}

}  // namespace kelbrant::graph
