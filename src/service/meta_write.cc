#include "service/meta_write.h"

#include <fmt/core.h>

namespace kelbrant::service {

edge::Result<pb::MetaReply> record_meta_write(const meta::MetaGroup* meta, std::string_view name,
                                              const pb::MetaCommand& command) {
  if (!meta) {
    return fail(edge::failed_precondition(
        fmt::format("no live meta group on this node to record the {}", name)));
  }
  auto reply = meta->proposer->propose_with_reply(command);
  if (!reply) {
    return fail(
        edge::unavailable(fmt::format("meta {} proposal failed: {}", name, reply.error().text)));
  }
  return std::move(*reply);
}

}  // namespace kelbrant::service
