#include "meta/newest_state.h"

#include <fmt/core.h>

namespace kelbrant::meta {

edge::Result<> catch_up(const MetaGroup* group) {
  if (!group) return {};
  if (const auto caught_up = group->proposer->catch_up(); !caught_up) {
    return fail(edge::unavailable(
        fmt::format("the cluster's newest state cannot be read: {}", caught_up.error().text)));
  }
  return {};
}

}  // namespace kelbrant::meta
