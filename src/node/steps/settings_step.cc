#include "base/text/hex.h"
#include "meta/meta_group.h"
#include "meta/rows.h"
#include "node/bring_up.h"
#include "settings/resolver.h"

namespace kelbrant::node {
namespace {

std::optional<std::string> find_override(const storage::Store& meta, std::string_view key) {
  rivize::Txn txn = meta.begin();
  const auto overrides = meta::read_settings(txn, meta);
  if (!overrides || !*overrides) return std::nullopt;
  const auto found = (*overrides)->values.find(key);
  if (found == (*overrides)->values.end()) return std::nullopt;
  return found->second;
}

StartResult<> offer_settings(Node& node) {
  settings::Resolver::ClusterOverrides cluster;
  if (const auto meta = node.handles.find<meta::MetaGroup>()) {
    cluster = [store = meta->store](std::string_view key) { return find_override(*store, key); };
  }
  settings::Resolver::Flags flags = node.config.flags;
  if (const auto custodian = TRY(node.config.cluster.custodian_anchor())) {
    flags["cluster.custodian_pubkey"] =
        to_hex(as_view(*custodian));  // also where its key file was named
  }
  node.handles.add(std::make_shared<settings::Resolver>(std::move(cluster), std::move(flags)));
  return {};
}

}  // namespace

StepFile settings_step() { return {Step::kSettings, Runs::kEverywhere, offer_settings}; }

}  // namespace kelbrant::node
