// Who may see what. `AclScope` alone decides it: whoever shows or changes a record asks one whether
// it admits the record. The reads of this room return records whosever they are.

#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "storage/ids.h"

namespace kelbrant::graph {

// Whose records a search of an index may find. An index knows only their tags, so whatever it finds
// still has to be admitted by the scope.
struct AclFilter {
  struct Unrestricted {
    auto operator<=>(const Unrestricted&) const = default;
  };
  // Everything but the records of installed packs.
  struct NonPack {
    auto operator<=>(const NonPack&) const = default;
  };
  // Only those with one of these tags.
  using Tags = std::vector<storage::AclTag>;

  auto operator<=>(const AclFilter&) const = default;

  std::variant<Unrestricted, NonPack, Tags> scope;
};

// What a scope looks at, for those who keep no more than a few fields of a record.
struct RecordAccess {
  template <typename Record>
  static RecordAccess of(const Record& record) {
    const auto tag = storage::AclTag::from_bytes(record.acl_tag);
    return {tag ? std::optional(*tag) : std::nullopt, storage::group_digest(record.group_id)};
  }

  std::optional<storage::AclTag> tag;  // nothing: an improper one
  storage::GroupDigest group;
};

class AclScope {
 public:
  // What a caller sees who has no list of its own: everything but the records of installed packs.
  AclScope() : AclScope(AclFilter::NonPack{}) {}
  // Only records with one of these tags.
  AclScope(AclFilter::Tags tags);
  // The records of this group. Another group's name may have the same tag, and can be found in a
  // minute.
  static AclScope of_group(std::string_view group_id) {
    return AclScope(AclFilter::Tags{storage::AclTag::group_for(group_id)}).of_groups_only(group_id);
  }
  // Everything, records with an improper tag included.
  static AclScope all() { return AclScope(AclFilter::Unrestricted{}); }

  // The same without the records of groups that are not called so. An empty name leaves them all.
  AclScope of_groups_only(std::string_view group_id) &&;

  // The same and records with one of these tags, beside a list.
  AclScope with(AclFilter::Tags more) &&;

  // A node, an edge, or a projection with their `acl_tag` and `group_id`.
  template <typename Record>
  bool admits(const Record& record) const {
    return admits(record.acl_tag, record.group_id);
  }
  bool admits(ByteView acl_tag, std::string_view group_id) const;
  bool admits(const RecordAccess& access) const;

  // What an index must be asked for.
  const AclFilter& filter() const { return filter_; }

  // Null unless it is a list of tags; they are sorted.
  const AclFilter::Tags* listed_tags() const {
    return std::get_if<AclFilter::Tags>(&filter_.scope);
  }

  auto operator<=>(const AclScope&) const = default;

 private:
  explicit AclScope(decltype(AclFilter::scope) scope) : filter_{std::move(scope)} {}

  bool admits_tag(const std::optional<storage::AclTag>& tag) const;

  AclFilter filter_;
  std::string group_id_;  // empty: any
  storage::GroupDigest group_digest_;
};

}  // namespace kelbrant::graph
