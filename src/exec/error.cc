#include "exec/error.h"

#include <fmt/core.h>

#include "wire/codec.h"
#include "wire/pb/query.h"

namespace kelbrant::exec {

Error type_error(std::string_view what) {
  return {Error::kInternal, fmt::format("type error: {}", what)};
}

Error value_too_large() { return type_error("a value takes more than 256 MiB"); }

Error unsupported(std::string_view what) {
  return {Error::kInternal, fmt::format("unsupported in read execution: {}", what)};
}

Error unbound_variable(std::string_view name) {
  return {Error::kInternal, fmt::format("variable '{}' is not bound", name)};
}

Error integer_overflow() { return {Error::kInternal, "arithmetic error: integer overflow"}; }

Error invalid_uuid(std::string_view text) {
  return {Error::kInternal, fmt::format("'{}' is not a valid uuid", text)};
}

Error outside_scope() { return {Error::kPermissionDenied, "record is outside the caller's scope"}; }

Error too_many_names() {
  return {
      Error::kResourceExhausted,
      "the shard has no more room for new labels and relationship types of this group: use those "
      "that exist, and put what differs into properties"};
}

Error abandoned() { return {Error::kCancelled, "the caller no longer waits for the answer"}; }

Error changed_meanwhile() {
  return {Error::kAborted,
          "while the script ran, others changed the same records: run it again, or change less at "
          "a time with CALL { … } IN TRANSACTIONS"};
}

Error always_overtaken() {
  return {Error::kAborted,
          "others go on changing what this depends on, and nothing was done: try again"};
}

Error reads_too_long() {
  return {
      Error::kResourceExhausted,
      "ended, as the shard would have to keep too much for it that others have replaced since it "
      "began: read less at a time, or at a quieter time"};
}

Error model_failed(std::string_view what) {
  return {Error::kModel, fmt::format("inference backend error: {}", what)};
}

Error invalid_recipe(std::string why) { return {Error::kInvalidArgument, std::move(why)}; }

std::string name_leader(uint64_t leader, std::string_view address) {
  if (address.empty()) return "no leader is known";
  return fmt::format("leader is node {} at {}", leader, address);
}

Error not_leader(uint64_t leader, std::string_view address) {
  pb::RoutingError details;
  details.detail.set_not_leader({.leader_node = leader, .leader_addr = std::string(address)});
  return {Error::kNotLeader, "not leader for the queried shard; " + name_leader(leader, address),
          wire::encode(details)};
}

}  // namespace kelbrant::exec
