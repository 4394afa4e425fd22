#include "pack/fork/selection.h"

#include <algorithm>

#include <fmt/core.h>

#include "pack/fault.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using Code = PackFault::Code;
using storage::AclTag;
using storage::Uuid16;

edge::Status escaped(std::string_view kind) {
  return edge::internal(fmt::format("remote Pack source {} escaped its descriptor", kind));
}

}  // namespace

pb::PackSourceRecord SelectedRecord::decode() const {
  auto record = wire::decode<pb::PackSourceRecord>(encoded);
  INVARIANT(record.has_value(), "a selected record is what was encoded before");
  return std::move(*record);
}

edge::Result<Uuid16> ForkSelection::identify(ByteView acl_tag, ByteView uuid,
                                             const Attributes& attributes,
                                             std::string_view kind) const {
  const auto tag = AclTag::from_bytes(acl_tag);
  if (!tag) return fail(edge::internal("mounted Pack ACL tag is malformed"));
  if (*tag != AclTag{AclTag::Kind::kPackScope, pack_.pack_scope_id}) return fail(escaped(kind));
  const auto local_id = installed_local_id(attributes, uuid, pack_.pack_cid);
  if (!local_id) return refuse(Code::kNotReady);
  return Uuid16{.bytes = *local_id};
}

edge::Result<> ForkSelection::add(const pb::PackSourceRecord& record) {
  if (records_.size() == pack_.record_count) return refuse(Code::kLimitExceeded);
  SelectedRecord added;
  if (const pb::NodeRecord* node = record.record.node()) {
    added.local_id = TRY(identify(node->acl_tag, node->uuid, node->attributes, "node"));
    // A selected edge may need it.
    added.encoded = wire::encode(record);
    nodes_.emplace(Uuid16::load(node->uuid.data()), added.local_id);
  } else if (const pb::EdgeRecord* edge = record.record.edge()) {
    added.local_id = TRY(identify(edge->acl_tag, edge->edge_uuid, edge->attributes, "edge"));
    const auto source = Uuid16::from_bytes(edge->src);
    const auto target = Uuid16::from_bytes(edge->dst);
    if (!source || !target) return fail(edge::internal("mounted Pack UUID is malformed"));
    const auto from = nodes_.find(*source);
    const auto to = nodes_.find(*target);
    if (from == nodes_.end() || to == nodes_.end()) return refuse(Code::kDanglingReference);
    added.ends.emplace(from->second, to->second);
    if (is_named(added.local_id)) added.encoded = wire::encode(record);
  } else {
    return refuse(Code::kNotReady);
  }
  records_.push_back(std::move(added));
  return {};
}

bool ForkSelection::is_named(const Uuid16& local_id) const {
  const auto* named = request_.selection.local_ids();
  return !named || std::ranges::binary_search(named->local_ids, local_id.view(), {},
                                              [](const Bytes& id) { return ByteView(id); });
}

edge::Result<size_t> ForkSelection::place_of(const Uuid16& local_id) const {
  const auto found = std::ranges::lower_bound(records_, local_id, {}, &SelectedRecord::local_id);
  if (found == records_.end() || found->local_id != local_id) {
    return refuse(PackFault(Code::kDanglingReference).with_local_id(local_id.view()));
  }
  return found - records_.begin();
}

edge::Result<SelectedRecords> ForkSelection::select() && {
  if (records_.size() != pack_.record_count) return refuse(Code::kNotReady);
  std::ranges::sort(records_, {}, &SelectedRecord::local_id);
  if (std::ranges::adjacent_find(records_, {}, &SelectedRecord::local_id) != records_.end()) {
    return refuse(Code::kForkConflict);
  }

  std::vector<bool> chosen(records_.size(), !request_.selection.local_ids());
  if (const auto* named = request_.selection.local_ids()) {
    for (const Bytes& id : named->local_ids) {
      chosen[TRY(place_of(Uuid16::load(id.data())))] = true;
    }
    for (size_t i = 0; i < records_.size(); ++i) {
      if (!chosen[i] || !records_[i].ends) continue;
      // The ends are nodes, so nothing more follows from them.
      chosen[TRY(place_of(records_[i].ends->first))] = true;
      chosen[TRY(place_of(records_[i].ends->second))] = true;
    }
  }

  SelectedRecords selected;
  for (const bool is_edge : {false, true}) {
    for (size_t i = 0; i < records_.size(); ++i) {
      if (!chosen[i] || records_[i].ends.has_value() != is_edge) continue;
      records_[i].ordinal = i;
      selected.local_ids.push_back(records_[i].local_id);
      selected.records.push_back(std::move(records_[i]));
    }
  }
  std::ranges::sort(selected.local_ids);
  return selected;
}

}  // namespace kelbrant::pack
