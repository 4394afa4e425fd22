// Access control for records. `AclScope` alone decides who may see a record: code that shows or
// changes one asks `admits` first. The reads in src/graph/ do not filter.

#pragma once

#include <compare>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "storage/ids.h"

namespace kelbrant::graph {

// Which records a search of an index may find. An index knows only access tags, and two groups can
// have the same tag, so `AclScope::admits` must still check each hit.
struct AclFilter {
  struct Unrestricted {
    auto operator<=>(const Unrestricted&) const = default;
  };
  // Everything but the records of installed packs.
  struct NonPack {
    auto operator<=>(const NonPack&) const = default;
  };
  // Only records with one of these tags.
  using Tags = std::vector<storage::AclTag>;

  auto operator<=>(const AclFilter&) const = default;

  std::variant<Unrestricted, NonPack, Tags> scope;
};

// The fields that `AclScope::admits` looks at, for callers that do not keep whole records.
struct RecordAccess {
  template <typename Record>
  static RecordAccess of(const Record& record) {
    const auto tag = storage::AclTag::from_bytes(record.acl_tag);
    return {tag ? std::optional(*tag) : std::nullopt, storage::group_digest(record.group_id)};
  }

  std::optional<storage::AclTag> tag;  // nothing: it is malformed
  storage::GroupDigest group;
};

class AclScope {
 public:
  // The default for callers without a list of tags: everything but the records of installed packs.
  AclScope() : AclScope(AclFilter::NonPack{}) {}
  // Only records with one of these tags.
  AclScope(AclFilter::Tags tags);
  // The records of this group. The name is compared, too: the tag is a weak hash, for which another
  // name can be found in a minute.
  static AclScope of_group(std::string_view group_id) {
    return AclScope(AclFilter::Tags{storage::AclTag::group_for(group_id)})
        .of_groups_only({std::string(group_id)});
  }
  // Everything, records with a malformed tag included.
  static AclScope all() { return AclScope(AclFilter::Unrestricted{}); }

  // The same scope without the records of other groups. An empty list excludes none.
  AclScope of_groups_only(std::vector<std::string> group_ids) &&;

  // Adds tags to a scope that is a list of tags. Other scopes stay as they are.
  AclScope with(AclFilter::Tags more) &&;

  // A node, an edge, or a projection with their `acl_tag` and `group_id`.
  template <typename Record>
  bool admits(const Record& record) const {
    return admits(record.acl_tag, record.group_id);
  }
  bool admits(ByteView acl_tag, std::string_view group_id) const;
  bool admits(const RecordAccess& access) const;

  // The filter for searches of an index.
  const AclFilter& filter() const { return filter_; }

  // The sorted list of tags; null for other scopes.
  const AclFilter::Tags* listed_tags() const {
    return std::get_if<AclFilter::Tags>(&filter_.scope);
  }

  // Sorted. Empty: any group.
  const std::vector<std::string>& group_ids() const { return group_ids_; }

  // The groups that have all records of the scope. Empty if others may have some, too.
  std::span<const storage::GroupDigest> only_groups() const;

  auto operator<=>(const AclScope&) const = default;

 private:
  explicit AclScope(decltype(AclFilter::scope) scope) : filter_{std::move(scope)} {}

  bool admits_tag(const std::optional<storage::AclTag>& tag) const;

  AclFilter filter_;
  // Both sorted. Empty: any group.
  std::vector<std::string> group_ids_;
  std::vector<storage::GroupDigest> group_digests_;
};

}  // namespace kelbrant::graph
