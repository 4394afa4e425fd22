// A cluster seals with a key of its own. Whoever leads it draws the first one; later ones come from
// operators (`RotateNodeKey`).

#include <chrono>

#include "base/threads/periodic_thread.h"
#include "meta/meta_group.h"
#include "meta/meta_handle.h"
#include "meta/meta_keyring.h"
#include "meta/rows.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

using namespace std::chrono_literals;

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

StartResult<> mint(Node& node) {
  node.keep<PeriodicThread>("kelbrant-document-key",
                            [group = node.handles.require<meta::MetaHandle>(),
                             store = node.handles.require<meta::MetaGroup>()->store]()
                                -> std::optional<std::chrono::nanoseconds> {
                              if (has_key(*store)) return std::nullopt;
                              // Nobody else would take a key from a node that has none to sign it
                              // with.
                              if (group->is_meta_leader()) (void)group->propose(first_key());
                              return 200ms;
                            });
  return {};
}

}  // namespace

StepFile document_key_step() { return {Step::kDocumentKey, Runs::kInClusters, mint}; }

}  // namespace kelbrant::node
