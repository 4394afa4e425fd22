#include "pack/fork/copies.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>
#include <tuple>

#include <fmt/format.h>

#include "base/text/hex.h"
#include "graph/apply/packs/fork_markers.h"
#include "graph/attributes.h"
#include "graph/dedup.h"
#include "graph/records.h"
#include "graph/takeover.h"
#include "pack/stamps.h"
#include "storage/scan.h"
#include "storage/uuid.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using Code = PackFault::Code;
using storage::AclTag;
using storage::Uuid16;

// What else the use of a copy changes: DECAY sets the first three, reports on a procedure the rest.
constexpr std::string_view kChangedByUse[] = {graph::kDegradationTier, graph::kDecayClass,
                                              graph::kDecayActor, graph::kSuccessCount,
                                              graph::kFailureCount};

// FORK_CONFLICT or LIMIT_EXCEEDED. `text` takes the place of the fault's own.
std::unexpected<Error> refused(const PackFault& fault, std::string text = {}) {
  const wire::Status status = fault;
  const bool is_too_large = fault.code() == Code::kLimitExceeded;
  return fail(Error(is_too_large ? Error::kResourceExhausted : Error::kAlreadyExists,
                    text.empty() ? status.text : std::move(text), status.details));
}

// A copy also holds its provenance, and so can be larger than its original.
template <typename Record>
kelbrant::Result<> check_size(const Record& copy, const Uuid16& local_id) {
  constexpr uint64_t kMost = graph::kMaxRecordSize;
  const uint64_t size = wire::encoded_size(copy);
  if (size <= kMost) return {};
  return refused(PackFault(Code::kLimitExceeded, size, kMost).with_local_id(local_id.view()),
                 fmt::format("record {} of the pack is too large to be copied: {} bytes, limit {}",
                             storage::uuid_text(local_id), size, kMost));
}

Uuid16 copy_uuid(const Fork& fork, const Uuid16& local_id) {
  return {.bytes = forked_uuid(fork.group_id, fork.pack_cid, local_id.view())};
}

Uuid16 marker_id(const Fork& fork) {
  return {.bytes = fork_operation_id(fork.group_id, fork.pack_cid, fork.operation_id)};
}

void erase_all(Attributes& attributes, std::span<const std::string_view> keys) {
  for (const std::string_view key : keys) attributes.erase(key);
}

// Moves an attribute elsewhere, if there is one.
void move_attribute(Attributes& from, std::string_view key, Attributes& to,
                    std::string_view new_key) {
  const auto found = from.find(key);
  if (found == from.end()) return;
  to.insert_or_assign(new_key, std::move(found->second));
  from.erase(found);
}

// Stamps the copy, and moves the original's times and origin into `kOriginalOrigin`.
kelbrant::Result<> stamp_copy(Attributes& attributes, const Fork& fork, const Uuid16& local_id,
                              int64_t created_us, std::optional<int64_t> expired_us) {
  for (const std::string_view key :
       {stamps::kSourceCid, stamps::kSourceVersion, stamps::kForkedAt, stamps::kOriginalOrigin}) {
    if (!attributes.contains(key)) continue;
    return refused(
        PackFault(Code::kForkConflict).with_local_id(local_id.view()),
        fmt::format("mounted Pack content collides with fork provenance: record {} has an "
                    "attribute of its own called '{}'",
                    storage::uuid_text(local_id), key));
  }
  pb::PMap origin;
  Attributes& before = origin.entries;
  before.emplace("transaction_created_at_us", pb::PValue::timestamp_us(created_us));
  if (expired_us) {
    before.emplace("transaction_expired_at_us", pb::PValue::timestamp_us(*expired_us));
  }
  move_attribute(attributes, graph::kOriginClass, before, "source_class");
  move_attribute(attributes, graph::kOriginActor, before, "actor_id");
  for (const std::string_view key :
       {"authored_tx_at_us", "authored_tx_start_us", "authored_tx_end_us"}) {
    move_attribute(attributes, key, before, key);
  }

  const auto set = [&](std::string_view key, pb::PValue value) {
    attributes.insert_or_assign(key, std::move(value));
  };
  attributes.erase(stamps::kPackCid);
  erase_all(attributes, graph::kOwnNotes);
  set(stamps::kSourceCid, pb::PValue::string_value(to_hex(fork.pack_cid)));
  set(stamps::kSourceVersion, pb::PValue::string_value(fork.version));
  set(stamps::kLocalId, pb::PValue::string_value(to_hex(local_id.view())));
  set(stamps::kForkedAt, pb::PValue::timestamp_us(fork.forked_at_us));
  set(stamps::kOriginalOrigin, pb::PValue::map_value(std::move(origin)));
  attributes.try_emplace(stamps::kCitationIds, pb::PValue::list_value({}));
  set(graph::kOriginClass, pb::PValue::int_value(std::to_underlying(pb::SourceClass::kExternal)));
  set(graph::kOriginActor, pb::PValue::string_value(fork.origin));
  return {};
}

// Whether a fork of this pack into this group has made the record. Others can set the attributes,
// but do not know when the group has forked.
kelbrant::Result<bool> is_stamped(const storage::ShardView& at, const Fork& fork,
                                  const Attributes& attributes) {
  const std::string* const source = text_at(attributes, stamps::kSourceCid);
  const pb::PValue* const forked_at = attributes.get(stamps::kForkedAt);
  if (!source || *source != to_hex(fork.pack_cid) || !forked_at) return false;
  bool is_known = false;
  TRY(storage::scan_prefix(at.txn, at.store[storage::Cf::kPackIndex],
                           storage::Key::of(at.shard, storage::keys::tag::Pack::kForkMarker),
                           [&](ByteView, ByteView value) -> kelbrant::Result<storage::Walk> {
                             const auto marker = TRY(wire::decode<pb::PutPackForkMarker>(value));
                             is_known = marker.group_id == fork.group_id &&
                                        marker.pack_cid == fork.pack_cid &&
                                        *forked_at == pb::PValue::timestamp_us(marker.forked_at_us);
                             return is_known ? storage::Walk::kStop : storage::Walk::kContinue;
                           }));
  return is_known;
}

// What a record keeps, however much is learned about it. An edge moves when its ends are merged.
auto essence(const pb::NodeRecord& node) { return std::tie(node.name, node.labels); }
auto essence(const pb::EdgeRecord& edge) { return std::tie(edge.etype, edge.name, edge.fact); }

// Whether two copies are equal, but for the time of their forks and what their use has changed. An
// operation that broke off also knows those about which the group has learned since.
template <typename Record>
bool is_same_copy(Record a, Record b, int64_t Record::* created) {
  const pb::PValue* const forked_at = a.attributes.get(stamps::kForkedAt);
  if (forked_at && *forked_at == *b.attributes.get(stamps::kForkedAt)) {
    return essence(a) == essence(b);
  }
  for (Record* each : {&a, &b}) {
    each->*created = 0;
    each->attributes.erase(stamps::kForkedAt);
    erase_all(each->attributes, graph::kOwnNotes);
    erase_all(each->attributes, kChangedByUse);
  }
  return a == b;
}

kelbrant::Result<pb::NodeRecord> copy_node(const Fork& fork, pb::NodeRecord node,
                                           const SelectedRecord& selected) {
  TRY(stamp_copy(node.attributes, fork, selected.local_id, node.created_at_us, std::nullopt));
  return pb::NodeRecord{.uuid = copy_uuid(fork, selected.local_id).to_bytes(),
                        .name = std::move(node.name),
                        .group_id = fork.group_id,
                        .acl_tag = AclTag::group_for(fork.group_id).to_bytes(),
                        .created_at_us = fork.forked_at_us,
                        .summary = std::move(node.summary),
                        .attributes = std::move(node.attributes)};
}

kelbrant::Result<pb::EdgeRecord> copy_edge(const Fork& fork, pb::EdgeRecord edge,
                                           const SelectedRecord& selected) {
  TRY(stamp_copy(edge.attributes, fork, selected.local_id, edge.t_created_us, edge.t_expired_us));
  return pb::EdgeRecord{.edge_uuid = copy_uuid(fork, selected.local_id).to_bytes(),
                        .src = copy_uuid(fork, selected.ends->first).to_bytes(),
                        .dst = copy_uuid(fork, selected.ends->second).to_bytes(),
                        .name = std::move(edge.name),
                        .fact = std::move(edge.fact),
                        .group_id = fork.group_id,
                        .acl_tag = AclTag::group_for(fork.group_id).to_bytes(),
                        .t_created_us = fork.forked_at_us,
                        .t_expired_us = edge.t_expired_us,
                        .t_valid_us = edge.t_valid_us,
                        .t_invalid_us = edge.t_invalid_us,
                        .attributes = std::move(edge.attributes)};
}

// Adds the copy, unless the shard has it, after the removal of what others have stored under its
// uuid. Refuses it with FORK_CONFLICT if a different record is stored there, and with
// LIMIT_EXCEEDED if no group can store it.
kelbrant::Result<> add_copy(exec::Batch& batch, const Fork& fork, const SelectedRecord& selected) {
  const Uuid16 uuid = copy_uuid(fork, selected.local_id);
  const Bytes tag = AclTag::group_for(fork.group_id).to_bytes();
  const graph::Owner owner{fork.group_id, tag};
  // The group may have moved its copy to another group, which must not lose it.
  const auto was_moved = [&](const auto& stored) -> kelbrant::Result<bool> {
    if (!stored || owner.owns(*stored)) return false;
    return is_stamped(batch.at, fork, stored->attributes);
  };
  auto any_node = TRY(graph::get_node(batch.at, uuid));
  auto any_edge = TRY(graph::get_edge(batch.at, uuid));
  if (TRY(was_moved(any_node)) || TRY(was_moved(any_edge))) {
    return refused(PackFault(Code::kForkConflict).with_local_id(selected.local_id.view()));
  }
  TRY(batch.make_room(uuid, owner));
  const auto node = owner.own(std::move(any_node));
  const auto edge = owner.own(std::move(any_edge));
  pb::PackSourceRecord source = selected.decode();
  if (pb::NodeRecord* original = source.record.node()) {
    pb::NodeRecord copy = TRY(copy_node(fork, std::move(*original), selected));
    for (const std::string& label : source.label_names) {
      copy.labels.push_back(batch.at.names().label_id(label));
    }
    TRY(check_size(copy, selected.local_id));
    if (edge || (node && !is_same_copy(*node, copy, &pb::NodeRecord::created_at_us))) {
      return refused(PackFault(Code::kForkConflict).with_local_id(selected.local_id.view()));
    }
    if (!node) batch.add(pb::Effect::put_node(std::move(copy)));
  } else {
    pb::EdgeRecord copy = TRY(copy_edge(fork, std::move(*source.record.edge()), selected));
    copy.etype = batch.at.names().etype_id(source.edge_type);
    TRY(check_size(copy, selected.local_id));
    if (edge) copy.t_expired_us = edge->t_expired_us;  // it may have faded
    if (node || (edge && !is_same_copy(*edge, copy, &pb::EdgeRecord::t_created_us))) {
      return refused(PackFault(Code::kForkConflict).with_local_id(selected.local_id.view()));
    }
    if (!edge) batch.add(pb::Effect::put_edge(std::move(copy)));
  }
  return {};
}

}  // namespace

Fork::Fork(const pb::ForkPackRequest& request, const pb::InstalledPack& pack, int64_t at_us)
    : group_id(request.group_id),
      operation_id(request.operation_id),
      pack_cid(pack.pack_cid),
      version(pack.semantic_version),
      origin("radizezur:" + (pack.author_dids.empty() ? "unknown" : pack.author_dids.front())),
      forked_at_us(at_us) {}

kelbrant::Result<std::vector<const SelectedRecord*>> missing_copies(
    const storage::Store& store, uint32_t shard, Fork& fork,
    std::span<const SelectedRecord> records) {
  const auto begun = TRY(graph::read_pack_fork_marker(store, shard, marker_id(fork)));
  if (begun) fork.forked_at_us = begun->forked_at_us;
  std::vector<const SelectedRecord*> missing;
  rivize::Txn txn = store.begin();
  for (const SelectedRecord& record : records) {
    exec::Batch batch({txn, store, shard});
    TRY(add_copy(batch, fork, record));
    if (!batch.effects.empty()) missing.push_back(&record);
  }
  return missing;
}

ForkPage first_page(ForkPage records) {
  constexpr size_t kMaxRecords = 256;
  constexpr uint64_t kMaxBytes = 1 << 20;
  size_t count = 0;
  for (uint64_t bytes = 0; count < std::min(records.size(), kMaxRecords); ++count) {
    bytes += records[count]->encoded.size();
    if (bytes > kMaxBytes && count > 0) break;
  }
  return records.first(count);
}

kelbrant::Result<> add_names(exec::Engine& engine, std::string_view group_id, ForkPage records) {
  std::set<std::string> labels;
  std::set<std::string> etypes;
  for (const SelectedRecord* const record : records) {
    pb::PackSourceRecord source = record->decode();
    std::ranges::move(source.label_names, std::inserter(labels, labels.end()));
    if (record->ends) etypes.insert(std::move(source.edge_type));
  }
  return engine.add_names(group_id, std::vector<std::string_view>(labels.begin(), labels.end()),
                          std::vector<std::string_view>(etypes.begin(), etypes.end()));
}

kelbrant::Result<> add_copies(exec::Batch& batch, const Fork& fork, ForkPage page) {
  // A page is identified by its ends, which fit: a pack has a million records at most.
  const uint64_t ends = page.back()->ordinal << 32 | page.front()->ordinal;
  const Id16 request_id = fork_request_id(fork.group_id, fork.pack_cid, fork.operation_id, ends);
  batch.request_id = as_view(request_id);
  batch.created_at_us = fork.forked_at_us;
  // The write gate is held, so the store itself shows which copies exist. If the id is known
  // already, drop it: the copies may have been wiped since.
  if (TRY(graph::dedup::check(batch.at, batch.request_id, batch.created_at_us))) {
    batch.request_id.clear();
  }
  for (const SelectedRecord* const record : page) TRY(add_copy(batch, fork, *record));
  return {};
}

kelbrant::Result<> add_marker(exec::Batch& batch, Fork& fork) {
  const Uuid16 id = marker_id(fork);
  pb::PutPackForkMarker marker{.marker_id = id.to_bytes(),
                               .group_id = fork.group_id,
                               .pack_cid = fork.pack_cid,
                               .operation_id = fork.operation_id,
                               .forked_at_us = fork.forked_at_us};
  if (const auto stored = TRY(graph::read_pack_fork_marker(batch.at.store, batch.at.shard, id))) {
    marker.forked_at_us = stored->forked_at_us;
    if (*stored != marker) return refused(Code::kForkConflict);
  }
  fork.forked_at_us = marker.forked_at_us;
  batch.request_id = id.to_bytes();
  batch.created_at_us = marker.forked_at_us;
  batch.add(pb::Effect::put_pack_fork_marker(std::move(marker)));
  return {};
}

}  // namespace kelbrant::pack
