#include "graph/error.h"

#include <fmt/core.h>

namespace kelbrant::graph {

Error malformed(std::string_view what) {
  return {Error::kDamaged, fmt::format("malformed data: {}", what)};
}

Error upgrade_required(std::string_view layout) {
  return {Error::kDamaged, fmt::format("graph storage layout requires upgrade: {}", layout)};
}

Error shard_mismatch(uint32_t expected, uint32_t found) {
  return Error::rejected(
      fmt::format("batch shard_id {} does not match target shard {}", found, expected),
      "batch routed to wrong shard");
}

Error endpoint_missing(std::string_view which) {
  return Error::rejected(fmt::format("edge endpoint not found in shard: {}", which),
                         "edge endpoint missing");
}

Error empty_effect() { return Error::rejected("effect has no op set", "effect has no operation"); }

Error unknown_write_origin(int32_t origin) {
  return Error::rejected(fmt::format("unknown write origin: {}", origin), "unknown write origin");
}

Error privileged_write_origin(int32_t origin) {
  return Error::rejected(
      fmt::format("normal proposal boundary rejects privileged write origin: {}", origin),
      "privileged write origin rejected");
}

Error immutable_pack_record() {
  return Error::rejected("normal writes cannot mutate Pack-tagged graph records",
                         "immutable Pack record");
}

Error invalid_batch(std::string_view what) {
  return Error::rejected(fmt::format("invalid effects batch: {}", what), "invalid effects batch");
}

Error resource_limit(std::string_view counter) {
  return Error::rejected(fmt::format("graph authorization scan exceeds {} limit", counter),
                         "graph authorization resource limit");
}

Error too_large_write() {
  return {Error::kResourceExhausted,
          "too much for a single write, and nothing was changed. Split it: send a tree branch by "
          "branch, let a script use CALL { … } IN TRANSACTIONS, and delete a node's relationships "
          "some at a time before the node"};
}

}  // namespace kelbrant::graph
