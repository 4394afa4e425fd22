#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "authz/keys/meta_keyring_sealer.h"
#include "authz/proofs/delegation_store.h"
#include "authz/ucan_gate.h"
#include "base/log.h"
#include "base/text/hex.h"
#include "base/threads/periodic_thread.h"
#include "meta/meta_group.h"
#include "meta/meta_keyring.h"
#include "meta/rows.h"
#include "node/parts.h"
#include "raft/net/shard_host.h"
#include "settings/startup.h"

namespace kelbrant::node {
namespace {

// The key that seals the documents' keys on a node without a cluster.
Result<Blake3Key> sealing_key() {
  constexpr std::string_view kBuiltIn = "kelbrant built-in document key 1";
  const std::string digits = settings::startup_text("authz.doc_seal_key");
  const auto bytes = digits.empty() ? Bytes(kBuiltIn) : from_hex(digits);
  Blake3Key key;
  if (!bytes || bytes->size() != key.size()) {
    return fail(
        Error(Error::kInvalidArgument, "KELBRANT_DOC_SEAL_KEY must be 64 hexadecimal digits"));
  }
  std::ranges::copy(*bytes, key.begin());
  return key;
}

bool has_key(const storage::Store& meta) {
  rivize::Txn txn = meta.begin();
  const auto keyring = meta::read_keyring(txn, meta);
  return keyring && *keyring;
}

pb::MetaCommand first_key() {
  const Blake3Key key = meta::random_node_key();
  return pb::MetaCommand::rotate_node_key(
      {.key_id = 1, .key = Bytes(key.begin(), key.end()), .if_absent = true});
}

}  // namespace

Result<> offer_document_sealer(Node& node) {
  if (const auto& meta = node.handles.meta) {
    node.handles.document_sealer = std::make_shared<const authz::MetaKeyringSealer>(
        std::make_shared<const meta::MetaKeyring>(meta->store));
  } else {
    node.handles.document_sealer = std::make_shared<const authz::NodeKeySealer>(TRY(sealing_key()));
  }
  return {};
}

void draw_first_cluster_key(Node& node) {
  node.keep<PeriodicThread>(
      "kelbrant-document-key",
      [group = node.meta_handle,
       store = node.handles.meta->store]() -> std::optional<std::chrono::nanoseconds> {
        if (has_key(*store)) return std::nullopt;
        // Only the meta leader can add the first key: others refuse proposals without a signature.
        if (group->is_meta_leader()) (void)group->propose(first_key());
        return std::chrono::milliseconds(200);
      });
}

Result<> close_gate(Node& node) {
  const ClusterConfig& cluster = node.config.cluster;
  const auto custodian = TRY(cluster.custodian_anchor());
  const auto& engine = node.shards.front();
  const std::shared_ptr<const storage::Store> store(engine, &engine->store());
  node.handles.delegations = std::make_shared<const authz::DelegationStore>(
      store, custodian, custodian ? revocations(node) : nullptr);
  node.keep<PeriodicThread>("kelbrant-delegations", [delegations = node.handles.delegations] {
    using std::chrono::steady_clock;
    const steady_clock::time_point start = steady_clock::now();
    if (const auto done = delegations->tidy(); !done) {
      log_line("removing delegations that nobody can use: {}", done.error().message());
    }
    // However many there are, it takes up a hundredth of one processor.
    return std::max<steady_clock::duration>(std::chrono::seconds(5),
                                            100 * (steady_clock::now() - start));
  });
  if (!custodian) {
    if (cluster.custodian_key) {
      log_line(
          "kelbrant serve: warning: --custodian-key without --custodian-pubkey leaves the access "
          "gate off: whoever reaches the port may do everything");
    }
    return {};
  }
  node.handles.gate =
      std::make_shared<authz::UcanGate>(node.handles.delegations, *custodian, revocations(node));
  return {};
}

std::shared_ptr<const authz::RevocationSet> revocations(const Node& node) {
  return std::make_shared<authz::MetaRevocations>(
      node.handles.meta->store, [replica = node.handles.host->get(meta::kMetaShard)] {
        return replica->shared_status().has_caught_up();
      });
}

}  // namespace kelbrant::node
