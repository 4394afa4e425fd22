#include "pack/install/installed_content.h"

#include "graph/apply/packs/records.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using Code = pb::PackErrorCode;
using storage::Cf;
namespace keys = storage::keys;

class Comparison {
 public:
  explicit Comparison(const exec::Engine& engine)
      : store_(engine.store()), shard_(engine.shard()), txn_(store_.begin()) {}

  InstallResult<> check(const pb::Effect& record) {
    expected_.clear();
    if (const pb::NodeRecord* node = record.op.put_node()) {
      ++found_.nodes;
      wire::encode(*node, expected_);
      return compare(Cf::kGNode, keys::node_key(shard_, storage::Uuid16::load(node->uuid.data())));
    }
    const pb::EdgeRecord* edge = record.op.put_edge();
    ++found_.edges;
    wire::encode(*edge, expected_);
    return compare(Cf::kGEdge,
                   keys::edge_key(shard_, storage::Uuid16::load(edge->edge_uuid.data())));
  }

  // After all records were checked: fails if the scope has others.
  InstallResult<> finish(uint64_t scope) {
    const auto stored = graph::read_pack_scope_counts_in_txn({txn_, store_, shard_}, scope);
    if (!stored) return fail(Code::kInstallIncomplete);
    if (*stored != found_) return fail(Code::kDigestMismatch);
    return {};
  }

 private:
  InstallResult<> compare(Cf family, const storage::Key& key) {
    const auto stored = txn_.find(store_[family], key);
    if (!stored) return fail(Code::kInstallIncomplete);
    if (!*stored || **stored != expected_) return fail(Code::kDigestMismatch);
    return {};
  }

  const storage::Store& store_;
  const uint32_t shard_;
  rivize::Txn txn_;
  Bytes expected_;
  graph::PackScopeCounts found_;
};

}  // namespace

InstallResult<> verify_installed(const exec::Engine& engine, const pb::InstalledPack& pack,
                                 FileSystem& files, const PersistedStagedArtifact& artifact,
                                 const Materializer& materializer, const std::stop_token& stop) {
  Comparison comparison(engine);
  InstallRecordStream records = TRY(InstallRecordStream::open(files, artifact));
  while (auto record = TRY(records.next())) {
    if (stop.stop_requested()) return fail(Code::kInstallIncomplete);
    auto expected = materializer.materialize(std::move(*record));
    if (!expected) return fail(Code::kDigestMismatch);
    TRY(comparison.check(*expected));
  }
  return comparison.finish(pack.pack_scope_id);
}

}  // namespace kelbrant::pack
