// What a verified caller may see and change. The gate attaches one to each call that it admits; a
// call without one comes from a node without a gate and is free to do everything.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "graph/acl.h"
#include "storage/ids.h"

namespace kelbrant::authz {

// The numbers are those of access tags: of a group, the hash of its name.
struct VisibilityFilter {
  std::vector<uint64_t> groups;  // to read
  std::vector<uint64_t> contents;
  std::vector<uint64_t> pack_scopes;
  std::vector<storage::AclTag> write_scopes;

  // The only name that counts of those with the hash of a group above; empty: all do.
  std::string group_name;

  // The latest moment, in epoch milliseconds, whose facts the caller may read.
  std::optional<int64_t> as_of_max;

  // What the caller may read: its groups, its contents and its pack scopes.
  graph::AclScope read_scope() const;

  // The same for readers that look up packs themselves.
  graph::AclScope read_scope_without_packs() const;

  // What a script that writes may touch.
  graph::AclScope write_scope() const;

  // Whether the caller may name this group in a call, to read or to write. Which of the two the
  // call does, the gate has already judged by its method.
  bool covers_group(std::string_view group_id) const;
  bool may_read_group(std::string_view group_id) const;
};

// The filter of an invocation: `subject` is the group or content that it is about, if any.
VisibilityFilter visibility_from_invocation(std::optional<storage::AclTag> subject, bool is_write);

}  // namespace kelbrant::authz
