#include "pack/install/install_page.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/varint.h"
#include "graph/takeover.h"
#include "pack/format/identity.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

// The size of a length-delimited field with a tag of one byte.
constexpr uint64_t field_size(uint64_t content) { return 1 + varint_size(content) + content; }

// The size of a name with its id, reckoned with the largest id.
uint64_t assignment_size(std::string_view name) {
  constexpr uint64_t kIdField = 1 + varint_size(MaterializedRecord::kNoId);
  return field_size(field_size(name.size()) + kIdField);
}

// What the record adds to a batch that assigns the known names already.
uint64_t added_size(const MaterializedRecord& record, const std::set<std::string_view>& known) {
  uint64_t size = field_size(wire::encoded_size(record.effect));
  for (const std::string& name : record.names) {
    if (!known.contains(name)) size += assignment_size(name);
  }
  return size;
}

using Intern = graph::SchemaRegistry::Interned (graph::SchemaRegistry::*)(std::string_view);
exec::Result<> assign(const std::set<std::string_view>& names, graph::SchemaRegistry& schema,
                      Intern intern, graph::SchemaRegistry::Assignments& assignments) {
  for (const std::string_view name : names) {
    if (!assign_pack_name(name, (schema.*intern)(name), assignments)) {
      return fail(exec::ExecError::unsupported("pack materialization failed"));
    }
  }
  return {};
}

}  // namespace

std::optional<uint32_t> assign_pack_name(std::string_view name,
                                         graph::SchemaRegistry::Interned interned,
                                         graph::SchemaRegistry::Assignments& assignments) {
  constexpr uint32_t kFirstCustomId = 6;
  if (interned.newly_assigned && interned.id > kMaxPackSchemaId) return std::nullopt;
  if (interned.id >= kFirstCustomId) assignments.insert_or_assign(name, interned.id);
  return interned.id;
}

uint64_t InstallPage::size_of_one(const MaterializedRecord& record) {
  return kFrameBytes + added_size(record, {});
}

bool InstallPage::add(MaterializedRecord& record) {
  auto& known = record.is_node() ? labels_ : etypes_;
  const uint64_t size = added_size(record, known);
  if (!empty() && (records_.size() == kMaxRecords || bytes_ + size > kFullBytes)) return false;
  bytes_ += size;
  records_.push_back(std::move(record));
  known.insert(records_.back().names.begin(), records_.back().names.end());
  return true;
}

exec::Result<std::optional<pb::EffectsBatch>> InstallPage::make_room(const storage::Store& store,
                                                                     uint32_t shard) const {
  pb::EffectsBatch batch{.shard_id = shard};
  rivize::Txn txn = store.begin();
  const auto evict = [&](ByteView uuid, const graph::Owner& owner) -> exec::Result<> {
    std::ranges::move(
        TRY(graph::take_over(txn, store, shard, storage::Uuid16::load(uuid.data()), owner)),
        std::back_inserter(batch.effects));
    return {};
  };
  for (const MaterializedRecord& record : records_) {
    if (const pb::NodeRecord* const node = record.effect.op.put_node()) {
      TRY(evict(node->uuid, graph::Owner::of(*node)));
    } else {
      const pb::EdgeRecord& edge = *record.effect.op.put_edge();
      TRY(evict(edge.edge_uuid, graph::Owner::of(edge)));
    }
  }
  if (batch.effects.empty()) return std::nullopt;
  return batch;
}

exec::Result<pb::EffectsBatch> InstallPage::build(const storage::Store& store, uint32_t shard,
                                                  graph::SchemaCache& schemas,
                                                  const pb::InstalledPack& pack, uint64_t ordinal) {
  pb::EffectsBatch batch{.shard_id = shard,
                         .request_id = Bytes(as_view(install_request_id(pack.pack_cid, ordinal))),
                         .created_at_us = pack.installed_at_us,
                         .write_origin = pb::WriteOrigin::kPackInstall};
  rivize::Txn txn = store.begin();
  graph::SchemaRegistry schema = TRY(schemas.load(txn, store, shard));
  TRY(assign(labels_, schema, &graph::SchemaRegistry::intern_label, batch.interned));
  TRY(assign(etypes_, schema, &graph::SchemaRegistry::intern_etype, batch.interned_etypes));
  batch.effects.reserve(records_.size());
  for (MaterializedRecord& record : records_) {
    INVARIANT(record.resolve(schema), "the names of a page have been interned");
    batch.effects.push_back(std::move(record.effect));
  }
  return batch;
}

}  // namespace kelbrant::pack
