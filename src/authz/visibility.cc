#include "authz/visibility.h"

#include <algorithm>
#include <utility>

#include "graph/group_name.h"

namespace kelbrant::authz {
namespace {

using graph::AclScope;
using storage::AclTag;

// Whether the filter's group has this name. A document's turns are stored under a name that no
// group can have. Such names are refused, since anybody who passes a grant on can sign one.
bool is_called(const VisibilityFilter& filter, std::string_view group_id) {
  return graph::is_group_name(group_id) &&
         (filter.group_name.empty() || filter.group_name == group_id);
}

std::vector<std::string> names_of(const VisibilityFilter& filter) {
  if (filter.group_name.empty()) return {};
  return {filter.group_name};
}

void append_tags(std::vector<AclTag>& tags, AclTag::Kind kind, const std::vector<uint64_t>& ids) {
  for (const uint64_t id : ids) tags.push_back({kind, id});
}

}  // namespace

AclScope VisibilityFilter::read_scope() const {
  std::vector<AclTag> packs;
  append_tags(packs, AclTag::Kind::kPackScope, pack_scopes);
  return read_scope_without_packs().with(std::move(packs));
}

AclScope VisibilityFilter::read_scope_without_packs() const {
  std::vector<AclTag> tags;
  append_tags(tags, AclTag::Kind::kGroup, groups);
  append_tags(tags, AclTag::Kind::kContent, contents);
  return AclScope(std::move(tags)).of_groups_only(names_of(*this));
}

AclScope VisibilityFilter::write_scope() const {
  std::vector<AclTag> tags = write_scopes;
  append_tags(tags, AclTag::Kind::kGroup, groups);
  return AclScope(std::move(tags)).of_groups_only(names_of(*this));
}

bool VisibilityFilter::covers_group(std::string_view group_id) const {
  const AclTag group = AclTag::group_for(group_id);
  return may_read_group(group_id) ||
         (std::ranges::find(write_scopes, group) != write_scopes.end() &&
          is_called(*this, group_id));
}

bool VisibilityFilter::may_read_group(std::string_view group_id) const {
  return std::ranges::find(groups, AclTag::group_for(group_id).id) != groups.end() &&
         is_called(*this, group_id);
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
