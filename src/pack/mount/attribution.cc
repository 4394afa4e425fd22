#include "pack/mount/attribution.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>
#include <utility>

#include "base/log.h"
#include "base/text/hex.h"
#include "pack/format/identity.h"
#include "pack/stamps.h"
#include "storage/uuid.h"

namespace kelbrant::pack {
namespace {

using cluster::HydratedResult;
using storage::Uuid16;

constexpr size_t kMaxShownCitations = 16;

const Attributes& attributes_of(const HydratedResult& hit) {
  return hit.node ? hit.node->record.attributes : hit.edge->record.attributes;
}

const std::vector<pb::PValue>* list_at(const Attributes& attributes, std::string_view key) {
  const pb::PValue* value = attributes.get(key);
  const pb::PList* list = value ? value->kind.list_value() : nullptr;
  return list ? &list->items : nullptr;
}

std::optional<Uuid16> id_of(const std::string* text) {
  const auto bytes = text ? from_hex(*text) : std::nullopt;
  return bytes ? Uuid16::from_bytes(*bytes) : std::nullopt;
}

// Goes through the citations of a record and gives those to be shown to `take`. False if they are
// not as an install writes them.
template <typename Take>
bool read_citations(const Attributes& attributes, Take take) {
  const auto* ids = list_at(attributes, stamps::kCitationIds);
  const auto* citations = list_at(attributes, stamps::kCitations);
  if (!attributes.contains(stamps::kCitationIds)) {
    return !attributes.contains(stamps::kCitations) || (citations && citations->empty());
  }
  if (!ids || !citations || ids->size() != citations->size()) return false;
  for (size_t i = 0; i < ids->size(); ++i) {
    const auto id = id_of((*ids)[i].kind.string_value());
    const pb::PMap* citation = (*citations)[i].kind.map_value();
    if (!id || !citation || id_of(text_at(citation->entries, "local_id")) != id) return false;
    if (i >= kMaxShownCitations) continue;
    const std::string* url = text_at(citation->entries, "source_url");
    const std::string* title = text_at(citation->entries, "title");
    const std::string* locator = text_at(citation->entries, "locator");
    if (!url || !title || !locator) return false;
    take(*id, *url, *title, *locator);
  }
  return true;
}

// NaN comes last: compared as a number, it would break the strict weak ordering that sorting needs.
bool ranks_before(const pb::ScoredResult& a, const pb::ScoredResult& b) {
  return std::isnan(b.score) ? !std::isnan(a.score) : a.score > b.score;
}

void apply_trust(pb::ScoredResult& result, float trust_weight, bool explain) {
  if (explain) {
    result.components.push_back({.source = "pre_pack_trust", .score = result.score});
    result.components.push_back({.source = "pack_trust", .score = trust_weight});
  }
  // A model may give negative scores, and a smaller one is worse.
  result.score = result.score < 0 ? result.score / trust_weight : result.score * trust_weight;
}

}  // namespace

std::optional<uint64_t> pack_scope_of(const HydratedResult& hit) {
  const Bytes& tag = hit.node ? hit.node->record.acl_tag : hit.edge->record.acl_tag;
  const auto parsed = storage::AclTag::from_bytes(tag);
  if (!parsed || parsed->kind != storage::AclTag::Kind::kPackScope) return std::nullopt;
  return parsed->id;
}

bool is_of_pack(const HydratedResult& hit, const ReadyMount& mount) {
  const Bytes& uuid = hit.node ? hit.node->record.uuid : hit.edge->record.edge_uuid;
  const auto shown = storage::parse_uuid(hit.result.uuid);
  return hit.shard == mount.pack->content_shard && shown && shown->view() == uuid &&
         installed_local_id(attributes_of(hit), uuid, mount.pack->pack_cid) &&
         read_citations(attributes_of(hit), [](auto&&...) {});
}

pb::PackProvenance provenance_of(const HydratedResult& hit, const ReadyMount& mount) {
  const Attributes& attributes = attributes_of(hit);
  pb::PackProvenance provenance{.pack_cid = mount.pack->pack_cid,
                                .title = mount.pack->title,
                                .semantic_version = mount.pack->semantic_version,
                                .author_dids = mount.pack->author_dids,
                                .verification = mount.pack->verification,
                                .trust_weight = mount.mount.trust_weight};
  if (const auto id = id_of(text_at(attributes, stamps::kLocalId))) {
    provenance.local_id = id->to_bytes();
  }
  read_citations(attributes, [&](const Uuid16& id, const std::string& url, const std::string& title,
                                 const std::string& locator) {
    provenance.citations.push_back({id.to_bytes(), url, title, locator});
  });
  return provenance;
}

std::vector<pb::ScoredResult> finalize_mounted_results(std::vector<HydratedResult> hits,
                                                       const MountedScopes& mounts, bool explain,
                                                       uint32_t limit) {
  // Each hit that may be shown, with its mount; null for a record of a group.
  std::vector<std::pair<HydratedResult*, const ReadyMount*>> shown;
  size_t without_mount = 0;
  size_t inconsistent = 0;
  for (HydratedResult& hit : hits) {
    hit.result.pack.reset();
    const ReadyMount* mount = nullptr;
    if (const auto scope = pack_scope_of(hit)) {
      const auto found = mounts.find(*scope);
      if (found == mounts.end()) {
        ++without_mount;
        continue;
      }
      mount = &found->second;
      if (!is_of_pack(hit, *mount)) {
        ++inconsistent;
        continue;
      }
      apply_trust(hit.result, mount->mount.trust_weight, explain);
    }
    shown.emplace_back(&hit, mount);
  }
  if (without_mount + inconsistent > 0) {
    log_line(
        "radizezur retrieval invariant: dropped {} rows without a resolved mount and {} rows with "
        "inconsistent immutable/catalog provenance",
        without_mount, inconsistent);
  }

  // Equal scores stay as the search has ranked them: those of leading results are rounded.
  std::ranges::stable_sort(shown, ranks_before,
                           [](const auto& each) -> const auto& { return each.first->result; });
  if (limit > 0 && shown.size() > limit) shown.resize(limit);
  std::vector<pb::ScoredResult> results;
  results.reserve(shown.size());
  for (const auto& [hit, mount] : shown) {
    if (mount) hit->result.pack = provenance_of(*hit, *mount);
    results.push_back(std::move(hit->result));
  }
  return results;
}

}  // namespace kelbrant::pack
