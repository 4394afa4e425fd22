#include "authz/visibility.h"

#include <algorithm>

namespace kelbrant::authz {
namespace {

using storage::AclTag;

void append_tags(std::vector<AclTag>& tags, AclTag::Kind kind, const std::vector<uint64_t>& ids) {
  for (const uint64_t id : ids) tags.push_back({kind, id});
}

}  // namespace

std::vector<AclTag> VisibilityFilter::acl_tags() const {
  std::vector<AclTag> tags = acl_tags_without_pack_scopes();
  append_tags(tags, AclTag::Kind::kPackScope, pack_scopes);
  return tags;
}

std::vector<AclTag> VisibilityFilter::acl_tags_without_pack_scopes() const {
  std::vector<AclTag> tags;
  append_tags(tags, AclTag::Kind::kGroup, groups);
  append_tags(tags, AclTag::Kind::kContent, contents);
  return tags;
}

std::vector<AclTag> VisibilityFilter::write_tags() const {
  std::vector<AclTag> tags;
  append_tags(tags, AclTag::Kind::kGroup, groups);
  tags.insert(tags.end(), write_scopes.begin(), write_scopes.end());
  return tags;
}

bool VisibilityFilter::covers_group(std::string_view group_id) const {
  const AclTag group = AclTag::group_for(group_id);
  return std::ranges::find(groups, group.id) != groups.end() ||
         std::ranges::find(write_scopes, group) != write_scopes.end();
}

VisibilityFilter visibility_from_invocation(std::optional<AclTag> subject, bool is_write) {
  VisibilityFilter filter;
  if (!subject) return filter;
  if (subject->kind == AclTag::Kind::kContent) {
    filter.contents = {subject->id};
  } else if (subject->kind == AclTag::Kind::kGroup) {
    if (is_write) {
      filter.write_scopes = {*subject};
    } else {
      filter.groups = {subject->id};
    }
  }
  return filter;
}

}  // namespace kelbrant::authz
