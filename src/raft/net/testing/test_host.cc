#include "raft/net/testing/test_host.h"

#include <utility>

#include "base/testing/test.h"
#include "exec/replica/data_applier.h"
#include "exec/replica/testing/commands.h"
#include "storage/key.h"
#include "wire/codec.h"

namespace kelbrant::raft {
namespace {

kelbrant::Result<graph::ApplyReply> apply_text(const storage::Store& store, uint32_t shard,
                                               const graph::AppliedMarker& marker,
                                               const pb::EffectsBatch& batch) {
  if (!batch.request_id.starts_with("fill")) {
    return exec::count_command(store, shard, marker, batch);
  }
  rivize::Txn txn = store.begin();
  TRY(txn.put(store[storage::Cf::kGNode], storage::Key::of(shard, Index{0}), batch.request_id));
  TRY(graph::write_applied_marker({txn, store, shard}, marker));
  TRY(txn.commit());
  return graph::ApplyReply{marker.index, 1};
}

std::unique_ptr<RaftApplier> data_applier(std::shared_ptr<storage::Store> store, GroupId group) {
  return must(exec::DataApplier::create(std::move(store), group,
                                        std::make_shared<exec::TestMachine>(apply_text)));
}

// Keeps the keys of the settings that it is told of, in the way of a data group.
class TestMetaApplier final : public RaftApplier {
 public:
  explicit TestMetaApplier(std::shared_ptr<storage::Store> store)
      : keys_(data_applier(std::move(store), 0)) {}

  bool is_meta_group() const override { return true; }
  Outcome<SnapshotMeta> durable_marker() override { return keys_->durable_marker(); }
  Outcome<Bytes> apply(const Entry& entry) override {
    const auto command = wire::decode<pb::MetaCommand>(entry.command());
    if (!command) return fail(Failure{command.error().message()});
    const pb::SetSetting* const setting = command->cmd.set_setting();
    Entry as_data = entry;
    as_data.data = std::make_shared<const Bytes>(
        wire::encode(pb::EffectsBatch{.request_id = setting ? setting->key : ""}));
    TRY(keys_->apply(as_data));
    pb::MetaReply reply;
    reply.reply.set_ack({});
    return wire::encode(reply);
  }
  Outcome<> on_applied_batch() override { return keys_->on_applied_batch(); }
  Outcome<> advance_marker(const SnapshotMeta& to) override { return keys_->advance_marker(to); }
  Outcome<WriteImage> open_snapshot() override { return keys_->open_snapshot(); }
  Outcome<> restore_from_file(const std::string& path) override {
    return keys_->restore_from_file(path);
  }

 private:
  const std::unique_ptr<RaftApplier> keys_;
};

}  // namespace

TestHost::TestHost(NodeId node, const std::string& dir, TestHostOptions options) {
  edge::Listener listener = must(edge::Listener::bind("127.0.0.1:0"));
  address_ = listener.address();
  host_ = must(ShardHost::new_unserved({.node = node,
                                        .raft_dir = dir + "/raft",
                                        .peers = std::move(options.peers),
                                        .tls = options.tls,
                                        .gated_plaintext = options.gated_plaintext}));
  for (const GroupId group : kTestGroups) {
    auto& store = stores_[group];
    store = must(storage::Store::open(dir + "/" + std::to_string(group), {.no_fsync = false}));
    if (group == 0) {
      must(host_->create_group(group, std::make_unique<TestMetaApplier>(store), options.voters));
    } else {
      must(host_->create_group(group, data_applier(store, group), options.voters));
      host_->take_batches(group, [group](const auto& batch) -> std::optional<Result<Applied>> {
        if (batch.shard_id == group) return std::nullopt;
        return fail(Error::rejected("batch routed to wrong shard"));
      });
    }
  }
  edge::Routes routes;
  host_->raft_transport_service()->add_to(routes);
  edge::ServerOptions server{.io_threads = 2};
  if (options.tls) server.tls = options.tls->server_config();
  server_ = must(edge::Server::start(std::move(listener), std::move(routes), std::move(server)));
}

edge::Result<> TestHost::write(GroupId group, const std::string& text) const {
  const pb::RaftCommand command = text_command(group, text);
  const Result<Applied> applied = host_->propose(group, command);
  if (applied) return {};
  const std::optional<NodeId> leader = host_->group_status(group)->leader_id;
  if (applied.error().kind() != Error::Kind::kNotLeader || !leader) {
    return fail(edge::internal(applied.error().message()));
  }
  TRY(host_->forward_write(*leader, group, command));
  return {};
}

pb::RaftCommand text_command(GroupId group, std::string text) {
  if (group != 0) return pb::RaftCommand::effects({.shard_id = group, .request_id = text});
  pb::MetaCommand command;
  command.cmd.set_set_setting({.key = std::move(text)});
  return pb::RaftCommand::meta(std::move(command));
}

}  // namespace kelbrant::raft
