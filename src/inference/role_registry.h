// Which model serves which pipeline role on this node. The cluster's configuration is projected
// into it, and an operator may register profiles on top.

#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/threads/mutex.h"
#include "inference/model/profile.h"

namespace kelbrant::inference {

// An assignment of the configuration that this node cannot use, and why.
struct UnprojectedAssignment {
  std::string role;
  std::string provider_id;
  std::string model_id;
  std::string reason;
};

struct RoleTarget {
  std::string profile_id;
  uint32_t weight = 1;  // never 0

  bool operator==(const RoleTarget&) const = default;
};

using RoleAssignments = std::map<PipelineRole, std::vector<RoleTarget>>;

// A plain value; nodes share a `SharedRoleRegistry`.
class RoleRegistry {
 public:
  using Profiles = std::map<std::string, InferenceProfile, std::less<>>;  // by their ids

  // Replaces a profile of the same id. Assignments stay, also those that name it.
  void register_profile(InferenceProfile profile);

  // One more target for the role, or another weight for one that it has. A weight of 0 means 1.
  void add_target(const PipelineRole& role, std::string_view profile_id, uint32_t weight);

  // The role's only target from now on.
  void assign(const PipelineRole& role, std::string_view profile_id);

  // Does nothing if the role has a target or the id is empty.
  void assign_if_vacant(const PipelineRole& role, std::string_view profile_id) {
    if (!profile_id.empty() && !assignments_.contains(role)) assign(role, profile_id);
  }

  const RoleAssignments& assignments() const { return assignments_; }
  const InferenceProfile* find_profile(std::string_view id) const;
  const Profiles& profiles() const { return profiles_; }

  // The first target's profile.
  kelbrant::Result<InferenceProfile> profile_for(const PipelineRole& role) const;

  void set_unprojected(std::vector<UnprojectedAssignment> assignments);
  const std::vector<UnprojectedAssignment>& unprojected() const { return unprojected_; }

  // The version of the configuration that this was built from.
  void set_version(uint64_t version) { version_ = version; }
  uint64_t version() const { return version_; }

 private:
  Profiles profiles_;
  RoleAssignments assignments_;
  std::vector<UnprojectedAssignment> unprojected_;
  uint64_t version_ = 0;
};

// The one registry of a node. Its revision tells when backends have to be built anew.
class SharedRoleRegistry {
 public:
  // Applies `change(RoleRegistry&)` atomically, and returns its result.
  template <typename Change>
  decltype(auto) change(Change&& change) {
    const MutexLock lock(mutex_);
    ++revision_;
    return std::forward<Change>(change)(registry_);
  }

  RoleRegistry snapshot() const {
    const MutexLock lock(mutex_);
    return registry_;
  }

  // Grows with every change.
  uint64_t revision() const { return revision_; }

  // The version of the configuration that is in use on this node.
  uint64_t version() const {
    const MutexLock lock(mutex_);
    return registry_.version();
  }

 private:
  mutable Mutex mutex_;
  RoleRegistry registry_ GUARDED_BY(mutex_);
  std::atomic<uint64_t> revision_ = 0;
};

// The version of the newest configuration that this node knows of, projected or not.
class ReplicatedConfigVersion {
 public:
  virtual ~ReplicatedConfigVersion() = default;
  virtual uint64_t latest() const = 0;
};

}  // namespace kelbrant::inference
