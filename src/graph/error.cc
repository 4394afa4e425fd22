#include "graph/error.h"

#include <fmt/core.h>

namespace kelbrant::graph {

GraphError::GraphError(const rivize::Error& cause)
    : GraphError(Kind::kVesk, cause.message(), cause.kind()) {}

GraphError::GraphError(const wire::DecodeError& cause)
    : GraphError(Kind::kDecode, cause.message()) {}

GraphError GraphError::malformed(std::string_view what) {
  return {Kind::kMalformed, fmt::format("malformed data: {}", what)};
}

GraphError GraphError::shard_mismatch(uint32_t expected, uint32_t found) {
  return {Kind::kShardMismatch,
          fmt::format("batch shard_id {} does not match target shard {}", found, expected)};
}

GraphError GraphError::missing_endpoint(std::string_view which) {
  return {Kind::kMissingEndpoint, fmt::format("edge endpoint not found in shard: {}", which)};
}

GraphError GraphError::empty_effect() { return {Kind::kEmptyEffect, "effect has no op set"}; }

GraphError GraphError::unknown_write_origin(int32_t origin) {
  return {Kind::kUnknownWriteOrigin, fmt::format("unknown write origin: {}", origin)};
}

GraphError GraphError::privileged_write_origin(int32_t origin) {
  return {Kind::kPrivilegedWriteOrigin,
          fmt::format("normal proposal boundary rejects privileged write origin: {}", origin)};
}

GraphError GraphError::immutable_pack_record() {
  return {Kind::kImmutablePackRecord, "normal writes cannot mutate Pack-tagged graph records"};
}

GraphError GraphError::invalid_batch(std::string_view what) {
  return {Kind::kInvalidBatch, fmt::format("invalid effects batch: {}", what)};
}

GraphError GraphError::resource_limit(std::string_view counter) {
  return {Kind::kResourceLimit, fmt::format("graph authorization scan exceeds {} limit", counter)};
}

GraphError GraphError::too_large_write() {
  return {Kind::kResourceLimit,
          "too much for a single write, and nothing was changed. Split it: send a tree branch by "
          "branch, let a script use CALL { … } IN TRANSACTIONS, and delete a node's relationships "
          "some at a time before the node"};
}

}  // namespace kelbrant::graph
