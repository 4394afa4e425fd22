#include "graph/dedup.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "graph/rows.h"
#include "settings/catalog.h"

namespace kelbrant::graph::dedup {
namespace {

constexpr int64_t kLifetimeUs = settings::constant("graph.dedup_ttl_us");
constexpr int64_t kLatestCreationUs = std::numeric_limits<int64_t>::max() - kLifetimeUs;

}  // namespace

Result<std::optional<pb::DedupEntry>> find(const ShardView& at, ByteView request_id,
                                           int64_t created_at_us) {
  auto entry = TRY(get_record<pb::DedupEntry>(at.txn, at.store[Cf::kSDedup],
                                              keys::dedup_key(at.shard, request_id)));
  if (!entry || created_at_us >= entry->expires_at_us) return std::nullopt;
  return entry;
}

Result<std::optional<ApplyReply>> check(const ShardView& at, ByteView request_id,
                                        int64_t created_at_us) {
  const auto entry = TRY(find(at, request_id, created_at_us));
  if (!entry) return std::nullopt;
  return ApplyReply{entry->applied_index, entry->effects_applied};
}

Result<> record(const ShardView& at, ByteView request_id, ApplyReply reply, int64_t created_at_us,
                std::optional<pb::RequestRecord> request) {
  const pb::DedupEntry entry{
      .applied_index = reply.applied_index,
      .effects_applied = reply.effects_applied,
      .expires_at_us = std::min(created_at_us, kLatestCreationUs) + kLifetimeUs,
      .request = std::move(request)};
  return at.txn.put(at.store[Cf::kSDedup], keys::dedup_key(at.shard, request_id),
                    wire::encode(entry));
}

Result<> purge(const ShardView& at, std::span<const Bytes> request_ids) {
  for (const Bytes& id : request_ids) {
    TRY(at.txn.remove(at.store[Cf::kSDedup], keys::dedup_key(at.shard, id)));
  }
  return {};
}

}  // namespace kelbrant::graph::dedup
