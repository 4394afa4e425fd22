// What Raft replicates and persists: log entries, configurations, hard states, snapshots.
//
// They have no byte format here: storage and transport encode them, including the typed membership
// change of an entry.

#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/bytes.h"

namespace kelbrant::raft::core {

using NodeId = uint64_t;  // 0 is a node like any other; "nobody" is an empty optional
using Term = uint64_t;
using Index = uint64_t;  // the first entry has index 1

// The caller's tag on a read or a proposal. The library only carries it along.
using Context = std::array<uint8_t, 16>;

// Who belongs to the group. The library keeps every list ascending, and sorts those it is given.
struct ConfState {
  std::vector<NodeId> voters = {};
  std::vector<NodeId> learners = {};
  // Only in a joint configuration, which is always left automatically: the former voters, whose
  // majority is needed too, and those of them who stay on as learners.
  std::vector<NodeId> voters_outgoing = {};
  std::vector<NodeId> learners_next = {};
  // The entry that created this configuration; 0 for a new member's initial list of peers.
  Index index = 0;
  Term term = 0;

  bool joint() const { return !voters_outgoing.empty(); }
  bool is_voter(NodeId node) const {
    return std::ranges::count(voters, node) + std::ranges::count(voters_outgoing, node) > 0;
  }
  bool is_only_voter(NodeId node) const { return voters == std::vector{node} && !joint(); }
  bool lists(NodeId node) const { return is_voter(node) || std::ranges::count(learners, node) > 0; }

  bool operator==(const ConfState&) const = default;
};

enum class ChangeKind : uint8_t {
  kAddVoter = 0,  // also promotes a learner
  kRemove = 1,
  kAddLearner = 2,  // also demotes a voter
};

struct Change {
  ChangeKind kind = ChangeKind::kAddVoter;
  NodeId node = 0;

  bool operator==(const Change&) const = default;
};

// The content of a membership entry. One change takes effect directly, several enter a joint
// configuration, and an empty list leaves it.
struct ConfChange {
  std::vector<Change> changes = {};
  // Used instead of `changes` in entry 1: the first leader's configuration, which replaces every
  // member's initial list of peers.
  std::optional<ConfState> founding = {};

  bool operator==(const ConfChange&) const = default;
};

// Holds a command, a membership change, or nothing if it opens a term. Copying an entry shares its
// payload.
struct Entry {
  Term term = 0;
  Index index = 0;
  std::optional<Context> context = {};
  std::shared_ptr<const Bytes> data = {};
  std::shared_ptr<const ConfChange> change = {};

  bool is_change() const { return change != nullptr; }
  ByteView command() const { return data ? ByteView(*data) : ByteView(); }

  // What the entry counts for in every byte limit: its command and an allowance for the rest.
  uint64_t size() const { return kOverhead + command().size(); }
  static constexpr uint64_t kOverhead = 64;
};

inline uint64_t total_size(std::span<const Entry> entries) {
  uint64_t bytes = 0;
  for (const Entry& entry : entries) bytes += entry.size();
  return bytes;
}

struct HardState {
  Term term = 0;
  std::optional<NodeId> vote = {};
  Index commit = 0;
  // The last term of which the member may have forgotten entries or votes. Until its log holds an
  // entry of a later one, the member is in doubt (docs/consensus.md).
  Term doubt = 0;

  bool operator==(const HardState&) const = default;
};

// What a member goes on with that has lost the end of what it had stored. The group has had no term
// above `highest`, so this one votes in none for a second time.
inline HardState after_loss(const HardState& found, Term highest) {
  const Term doubt = std::max(found.term, highest);
  return {.term = doubt + 1, .commit = found.commit, .doubt = doubt};
}

struct SnapshotMeta {
  ConfState conf = {};
  Index index = 0;
  Term term = 0;

  bool operator==(const SnapshotMeta&) const = default;
};

// Stands for all entries up to `meta.index`. The library does not look into the data.
struct Snapshot {
  SnapshotMeta meta = {};
  Bytes data = {};

  bool operator==(const Snapshot&) const = default;
};

}  // namespace kelbrant::raft::core
