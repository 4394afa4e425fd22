// What a group allows its dreams: whether they may change its memory, and how many tokens they may
// spend. Operators set both for single groups (`SetGroupPolicy`).

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "graph/error.h"
#include "meta/meta_group.h"
#include "settings/resolver.h"

namespace kelbrant::dream {

struct DreamPolicy {
  bool is_immutable = false;
  uint64_t budget = 0;

  bool operator==(const DreamPolicy&) const = default;
};

// Any thread may use it.
class DreamPolicies {
 public:
  // Without a meta group, every group has the default policy.
  DreamPolicies(std::shared_ptr<const meta::MetaGroup> meta,
                std::shared_ptr<const settings::Resolver> settings);

  // The current policy. Fails while this node does not know it: no memory is changed on a guess.
  Result<DreamPolicy> find(std::string_view group_id) const;

 private:
  const std::shared_ptr<const meta::MetaGroup> meta_;
  const std::shared_ptr<const settings::Resolver> settings_;
};

}  // namespace kelbrant::dream
