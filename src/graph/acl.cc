#include "graph/acl.h"

#include <algorithm>
#include <utility>

namespace kelbrant::graph {

using storage::AclTag;

AclScope::AclScope(AclFilter::Tags tags) : filter_{std::move(tags)} {
  std::ranges::sort(std::get<AclFilter::Tags>(filter_.scope));
}

AclScope AclScope::of_groups_only(std::vector<std::string> group_ids) && {
  group_ids_ = std::move(group_ids);
  std::ranges::sort(group_ids_);
  group_digests_.clear();
  for (const std::string& group_id : group_ids_) {
    group_digests_.push_back(storage::group_digest(group_id));
  }
  std::ranges::sort(group_digests_);
  return std::move(*this);
}

std::span<const storage::GroupDigest> AclScope::only_groups() const {
  const AclFilter::Tags* const tags = listed_tags();
  const bool has_others = !tags || std::ranges::any_of(*tags, [](const AclTag& tag) {
    return tag.kind != AclTag::Kind::kGroup;
  });
  return has_others ? std::span<const storage::GroupDigest>() : group_digests_;
}

AclScope AclScope::with(AclFilter::Tags more) && {
  if (auto* tags = std::get_if<AclFilter::Tags>(&filter_.scope)) {
    tags->insert(tags->end(), more.begin(), more.end());
    std::ranges::sort(*tags);
  }
  return std::move(*this);
}

bool AclScope::admits(ByteView acl_tag, std::string_view group_id) const {
  const auto tag = AclTag::from_bytes(acl_tag);
  if (!tag) return admits_tag(std::nullopt);
  return admits_tag(*tag) && (group_ids_.empty() || tag->kind != AclTag::Kind::kGroup ||
                              std::ranges::binary_search(group_ids_, group_id));
}

bool AclScope::admits(const RecordAccess& access) const {
  return admits_tag(access.tag) &&
         (group_ids_.empty() || !access.tag || access.tag->kind != AclTag::Kind::kGroup ||
          std::ranges::binary_search(group_digests_, access.group));
}

bool AclScope::admits_tag(const std::optional<AclTag>& tag) const {
  if (std::holds_alternative<AclFilter::Unrestricted>(filter_.scope)) return true;
  if (!tag) return false;
  if (const auto* allowed = listed_tags()) return std::ranges::binary_search(*allowed, *tag);
  return tag->kind != AclTag::Kind::kPackScope;
}

}  // namespace kelbrant::graph
