#include "service/foreign_names.h"

#include <string>
#include <utility>

#include "graph/group_name.h"

namespace kelbrant::service {

edge::Result<> require_group_name(std::string_view method, std::string_view group_id) {
  if (graph::is_group_name(group_id)) return {};
  return fail(edge::invalid_argument(
      fmt::format("{}: no group may be called so: a name must not begin with did:kelbrant: or hold "
                  "a zero byte, and its hash must not be 0",
                  method)));
}

Result<std::optional<pb::NodeRecord>> claim_node(GroupWrite& write, const graph::Uuid16& uuid,
                                                 const graph::Owner& owner) {
  auto node = TRY(write.find_node(uuid));
  if (node && owner.owns(*node)) return node;
  for (pb::Effect& effect : TRY(graph::take_over(write.at(), uuid, owner))) {
    write.add(std::move(effect));
  }
  return std::nullopt;
}

}  // namespace kelbrant::service
