// The state of a meta group without the group: commands are applied at once.

#pragma once

#include <memory>
#include <utility>

#include "base/testing/test.h"
#include "meta/meta_applier.h"
#include "meta/meta_handle.h"
#include "storage/testing/test_store.h"
#include "wire/codec.h"

namespace kelbrant::meta {

// Makes a command of one arm: `command(&Cmd::set_revoke, {...})`.
template <typename Arm>
pb::MetaCommand command(Arm& (pb::MetaCommand::Cmd::*set)(Arm), std::type_identity_t<Arm> arm) {
  pb::MetaCommand command;
  (command.cmd.*set)(std::move(arm));
  return command;
}

class TestState {
 public:
  pb::MetaReply apply(const pb::MetaCommand& command) {
    const raft::Entry entry{.term = 1,
                            .index = must(applier().durable_marker()).index + 1,
                            .data = std::make_shared<const Bytes>(wire::encode(command))};
    const pb::MetaReply reply = must(wire::decode<pb::MetaReply>(must(applier().apply(entry))));
    must(applier().on_applied_batch());
    return reply;
  }
  template <typename Arm>
  pb::MetaReply apply(Arm& (pb::MetaCommand::Cmd::*set)(Arm), std::type_identity_t<Arm> arm) {
    return apply(command(set, std::move(arm)));
  }

  // What one of the readers gives.
  template <typename Read, typename... Args>
  auto read(Read read, const Args&... args) const {
    Txn txn = store->begin();
    return must(read(txn, *store, args...));
  }

  // All rows but the marker's.
  storage::ShardRows rows() const {
    storage::ShardRows rows = storage::shard_rows(store, kMetaShard);
    std::erase_if(rows, [](const auto& row) { return row.first.first != storage::Cf::kMState; });
    return rows;
  }

  MetaApplier& applier() {
    if (!applier_) applier_ = std::make_unique<MetaApplier>(store.shared(), routing);
    return *applier_;
  }
  void restart() {
    applier_.reset();
    store.reopen();
  }

  storage::TestStore store;
  const std::shared_ptr<RoutingCache> routing =
      std::make_shared<RoutingCache>(pb::RoutingTable{.epoch = 99});

 private:
  std::unique_ptr<MetaApplier> applier_;
};

// Leads the group until so many commands were proposed.
class TestMetaHandle final : public MetaHandle {
 public:
  explicit TestMetaHandle(TestState& state, int commands = 100) : state_(state), left_(commands) {}

  bool is_meta_leader() const override { return left_ > 0; }
  raft::Result<> propose(const pb::MetaCommand& command) override {
    --left_;
    state_.apply(command);
    return {};
  }

 private:
  TestState& state_;
  int left_;
};

}  // namespace kelbrant::meta
