#include "service/testing/test_node.h"

#include "authz/visibility.h"
#include "cluster/coordinator.h"
#include "meta/initial_placement.h"
#include "meta/routing.h"
#include "storage/pvalue.h"

namespace kelbrant::service {
namespace {

// Believes what callers say of their rights.
class TrustingGate final : public edge::Gate {
 public:
  bool guards(std::string_view) const override { return true; }

  edge::Result<> admit(edge::Call& call) const override {
    for (const auto& [header, is_write] : {std::pair("test-reads", false), {"test-writes", true}}) {
      if (const auto group = call.metadata().text(header)) {
        call.attach(
            authz::visibility_from_invocation(storage::AclTag::group_for(*group), is_write));
      }
    }
    return {};
  }
};

std::unique_ptr<edge::TestPort> serve(const std::shared_ptr<exec::Engine>& engine,
                                      Collaborators collaborators) {
  collaborators.coordinator = std::make_shared<cluster::Coordinator>(engine);
  if (!collaborators.routing) {
    const uint32_t shard = engine->shard();
    collaborators.routing = std::make_shared<meta::RoutingCache>(
        meta::seed_multishard_routing_table({pb::NodeInfo()}, std::span(&shard, 1)));
  }
  if (!collaborators.gate) collaborators.gate = std::make_shared<TrustingGate>();
  edge::Routes routes;
  add_methods(collaborators, routes);
  return std::make_unique<edge::TestPort>(edge::ServerOptions{.gate = collaborators.gate},
                                          std::move(routes));
}

}  // namespace

TestNode::TestNode(const std::string& dir, Collaborators collaborators)
    : engine_(must(exec::Engine::open(dir))),
      port_(serve(engine_, std::move(collaborators))),
      channel_(port_->address()) {}

wire::CallResult<std::vector<std::string>> TestNode::cypher(
    std::string script, const std::map<std::string, std::string>& params,
    const Caller& caller) const {
  pb::CypherRequest request{.query = std::move(script), .params = pb::google::Struct()};
  for (const auto& [name, value] : params) {
    request.params->fields[name] = pb::google::Value::string_value(value);
  }
  pb::CypherResponse reply = TRY(call(pb::QueryService::kExecuteCypher, request, caller));
  std::vector<std::string> column;
  for (pb::PRow& row : reply.rows) {
    column.push_back(must(storage::from_pvalue(std::move(row.values.at(0)))).debug_text());
  }
  return column;
}

}  // namespace kelbrant::service
