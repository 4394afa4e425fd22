#include "service/methods.h"

#include <type_traits>

#include "authz/possession/possession_audit.h"
#include "base/debug_sink.h"
#include "dream/triggers/trigger_evaluator.h"
#include "edge/metrics.h"
#include "enrich/memory_ops.h"
#include "enrich/stages/reviews.h"
#include "inference/role_registry.h"
#include "pack/fetch/fetcher.h"
#include "service/models/model_config.h"
#include "service/to_other_node.h"
#include "settings/resolver.h"

namespace kelbrant::service {

template <typename T>
std::shared_ptr<T> plain() {
  if constexpr (std::is_same_v<T, DebugSink>) {
    return noop_sink();
  } else if constexpr (std::is_same_v<T, authz::AuditSink>) {
    return std::make_shared<authz::StderrAudit>();
  } else if constexpr (std::is_same_v<T, const ModelConfig>) {
    return std::make_shared<T>(nullptr);
  } else {
    return std::make_shared<T>();
  }
}

template std::shared_ptr<const ModelConfig> plain();
template std::shared_ptr<inference::SharedRoleRegistry> plain();
template std::shared_ptr<settings::Resolver> plain();
template std::shared_ptr<DebugSink> plain();
template std::shared_ptr<authz::AuditSink> plain();
template std::shared_ptr<edge::RpcMetrics> plain();
template std::shared_ptr<enrich::MemoryOpRegistry> plain();
template std::shared_ptr<enrich::ReviewerRegistry> plain();
template std::shared_ptr<dream::TriggerEvaluator> plain();
template std::shared_ptr<const pack::HttpsFetcher> plain();

#define METHOD_GROUP(name) void name(const Collaborators& node, edge::Routes& routes);
#include "service/method_groups.inc"
#undef METHOD_GROUP

void add_methods(const Collaborators& node, edge::Routes& routes) {
  edge::Routes own;
#define METHOD_GROUP(name) name(node, own);
#include "service/method_groups.inc"
#undef METHOD_GROUP
  const auto peers = ClusterPeers::of(node);
  for (const auto& [path, route] : own.table()) {
    const bool may_go_on = peers && !route.streams_requests() && route.options.may_block;
    routes.add_raw(path, route.kind, route.options,
                   may_go_on ? or_pass_on(peers, route) : route.handler);
  }
}

}  // namespace kelbrant::service
