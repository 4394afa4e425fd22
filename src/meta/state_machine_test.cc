#include "meta/state_machine.h"

#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>

#include "base/random.h"
#include "meta/testing/test_state.h"
#include "storage/testing/shard_image.h"
#include "wire/descriptor_set.h"

namespace kelbrant::meta {
namespace {

using Cmd = pb::MetaCommand::Cmd;
using pb::SlotNamespace;
using pb::SplitState;

pb::MetaReply ack(uint64_t epoch) { return pb::MetaReply::ack({epoch}); }

class StateMachineTest : public testing::Test {
 protected:
  void assign_all(uint32_t shard) {
    for (const auto map : {SlotNamespace::kOwner, SlotNamespace::kContent}) {
      state_.apply(&Cmd::set_assign_slots, {map, distribute_slots({&shard, 1})});
    }
  }

  TestState state_;
};

TEST_F(StateMachineTest, TheLastOfSeveralAssignmentsCounts) {
  // All namespaces but that of contents mean the owners.
  for (const int32_t which : {0, 1, 7}) {
    TestState state;
    EXPECT_EQ(state.apply(&Cmd::set_assign_slots,
                          {static_cast<SlotNamespace>(which), {{5, 3}, {5, 4}, {9000, 2}}}),
              ack(1));
    SlotMap expected;
    expected.shards[5] = 4;
    EXPECT_EQ(state.read(read_slot_map, SlotNamespace::kOwner), expected);
    EXPECT_EQ(state.read(read_slot_map, SlotNamespace::kContent), std::nullopt);
  }
}

TEST_F(StateMachineTest, ADamagedSlotMapIsNeverWrittenBack) {
  state_.store.put(storage::Cf::kMState, m_state_key(StateTag::kOwnerSlots), "\xff");
  Txn txn = state_.store->begin();
  EXPECT_FALSE(apply_command(txn, state_.store,
                             command(&Cmd::set_assign_slots, {SlotNamespace::kOwner, {{5, 3}}})));
}

TEST_F(StateMachineTest, ASplitMovesItsSlotsOnce) {
  assign_all(3);
  EXPECT_EQ(state_.apply(&Cmd::set_split_shard, {3, 9, {4, 5000}, {}}), ack(2));
  EXPECT_EQ(state_.read(read_shards).front().leader_hint, 0);
  const auto advance = [&](SplitState to) {
    return state_.apply(&Cmd::set_advance_split, {9, to}).reply.ack()->epoch;
  };
  const auto routing = [&] { return state_.routing->current(); };
  EXPECT_EQ(routing()->table().shards.size(), 0);
  EXPECT_EQ(advance(SplitState::kCutover), 2);
  EXPECT_TRUE(routing()->is_frozen(4));
  EXPECT_EQ(routing()->owner_shard(4), 3);

  const auto before = routing();
  EXPECT_EQ(advance(SplitState::kCleanup), 3);
  EXPECT_EQ(advance(SplitState::kCleanup), 3);
  EXPECT_FALSE(routing()->is_frozen(4));
  EXPECT_EQ(routing()->owner_shard(4), 9);
  EXPECT_EQ(routing()->owner_shard(5), 3);
  EXPECT_EQ(routing()->table().shards.size(), 1);
  EXPECT_EQ(before->epoch(), 2);
  EXPECT_EQ(before->owner_shard(4), 3);

  EXPECT_EQ(advance(SplitState::kDone), 3);
  EXPECT_EQ(advance(SplitState::kBulk), 3);
  EXPECT_EQ(state_.read(read_split, 9u)->state, SplitState::kBulk);
  EXPECT_EQ(state_.apply(&Cmd::set_advance_split, {8, SplitState::kCleanup}), ack(3));
}

TEST_F(StateMachineTest, FrozenSlotsComeInTheOrderOfTheNewShards) {
  assign_all(3);
  state_.apply(&Cmd::set_split_shard, {3, 9, {4, 5}, {}});
  state_.apply(&Cmd::set_split_shard, {3, 7, {5, 6}, {}});
  for (const uint32_t shard : {9, 7}) {
    state_.apply(&Cmd::set_advance_split, {shard, SplitState::kCutover});
  }
  EXPECT_THAT(state_.routing->current()->table().frozen_slots, testing::ElementsAre(5, 6, 4, 5));
}

TEST_F(StateMachineTest, RoutingStaysAsItWasUntilBothSlotMapsAreStored) {
  state_.apply(&Cmd::set_assign_slots, {SlotNamespace::kOwner, {{1, 3}}});
  EXPECT_EQ(state_.routing->current()->epoch(), 99);
  state_.apply(&Cmd::set_assign_slots, {SlotNamespace::kContent, {{1, 3}}});
  EXPECT_EQ(state_.routing->current()->epoch(), 2);
}

TEST_F(StateMachineTest, ListsAreInOrderAndWithoutDamagedRows) {
  for (const uint64_t id : {1, 256, 2, 3}) state_.apply(&Cmd::set_register_node, {{{id}}});
  state_.store.put(storage::Cf::kMState, m_state_key(StateTag::kNode, uint64_t{3}), "\xff");
  const auto nodes = state_.read(read_nodes);
  ASSERT_EQ(nodes.size(), 3);
  EXPECT_EQ(nodes[1].node_id, 2);
  EXPECT_EQ(nodes[2].node_id, 256);
}

TEST_F(StateMachineTest, TheMetaGroupIsNoShard) {
  for (const uint32_t id : {0, 1}) state_.apply(&Cmd::set_upsert_shard, {{{id}}});
  const auto shards = state_.read(read_shards);
  ASSERT_EQ(shards.size(), 1);
  EXPECT_EQ(shards[0].shard_id, 1);
}

TEST_F(StateMachineTest, ANodeThatReportsItselfKeepsItsStanding) {
  const pb::NodeInfo before{
      .node_id = 2, .addr = "http://old", .capacity = 5, .status = pb::NodeStatus::kDraining};
  state_.apply(pb::MetaCommand::register_node({before}));
  for (const uint64_t id : {2, 3}) {
    const pb::NodeInfo report{
        .node_id = id, .addr = "http://new", .status = pb::NodeStatus::kUp, .build = "1.2"};
    state_.apply(pb::MetaCommand::register_node({.node = report, .keep_standing = true}));
  }
  pb::NodeInfo after = before;
  after.addr = "http://new";
  after.build = "1.2";
  EXPECT_THAT(state_.read(read_nodes), testing::ElementsAre(after));
}

TEST_F(StateMachineTest, NamesKeepTheirIds) {
  const auto intern = [&](int32_t which, const std::string& name) {
    const auto reply =
        state_.apply(&Cmd::set_intern_name, {static_cast<pb::SchemaNamespace>(which), name});
    return std::pair(reply.reply.interned()->id, reply.reply.interned()->newly_assigned);
  };
  EXPECT_EQ(intern(1, "Entity"), std::pair(1u, false));
  EXPECT_TRUE(state_.rows().empty());
  const auto person = intern(0, "Person");
  EXPECT_TRUE(person.second);
  EXPECT_EQ(intern(1, "Person"), std::pair(person.first, false));
  EXPECT_EQ(intern(2, "Person"), std::pair(person.first + 1, true));
}

TEST_F(StateMachineTest, NoKeyIsEverReplaced) {
  EXPECT_EQ(state_.apply(&Cmd::set_rotate_node_key, {1, "one", true}), ack(0));
  EXPECT_EQ(state_.apply(&Cmd::set_rotate_node_key, {2, "late", true}), ack(0));
  EXPECT_EQ(state_.apply(&Cmd::set_rotate_node_key, {2, "two"}), ack(0));
  EXPECT_EQ(state_.apply(&Cmd::set_rotate_node_key, {1, "other"}), pb::MetaReply::conflict({}));
  EXPECT_EQ(state_.read(read_keyring), (pb::Keyring{2, {{1, "one"}, {2, "two"}}}));
  EXPECT_EQ(state_.apply(&Cmd::set_rotate_node_key, {1, "one"}), ack(0));
  EXPECT_EQ(state_.read(read_keyring)->active_key_id, 1);
}

TEST_F(StateMachineTest, AHandoffMayNameNodeZero) {
  const pb::LeaderHandoff handoff{.shard_id = 3, .target_node = 0, .nonce = 1};
  state_.apply(&Cmd::set_request_leader_handoff, {handoff});
  EXPECT_EQ(state_.read(read_leader_handoff), handoff);
  for (const pb::RequestLeaderHandoff& request :
       {pb::RequestLeaderHandoff{handoff, true}, {pb::LeaderHandoff{.target_node = 2}}, {}}) {
    state_.apply(&Cmd::set_request_leader_handoff, {handoff});
    state_.apply(&Cmd::set_request_leader_handoff, request);
    EXPECT_EQ(state_.read(read_leader_handoff), std::nullopt);
  }
}

TEST_F(StateMachineTest, SettingsAndRevocationsAreKept) {
  state_.apply(&Cmd::set_set_setting, {"a", "1"});
  state_.apply(&Cmd::set_set_setting, {"b", "2"});
  state_.apply(&Cmd::set_set_setting, {.key = "a", .reset = true});
  EXPECT_EQ(state_.read(read_settings), (pb::SettingsOverrides{{{"b", "2"}}}));
  EXPECT_FALSE(state_.read(is_revoked, "cid"));
  state_.apply(&Cmd::set_revoke, {.cid = "cid"});
  EXPECT_TRUE(state_.read(is_revoked, "cid"));

  state_.store.put(storage::Cf::kSMeta,
                   storage::keys::meta_key(kMetaShard, storage::MetaTag::kInstalling));
  Txn txn = state_.store->begin();
  EXPECT_FALSE(is_revoked(txn, state_.store, "other")) << "nobody can know";
}

// Commands of every kind, with any fields absent. Numbers, names and the like are few, so that
// commands meet in the same rows.
class RandomCommands {
 public:
  explicit RandomCommands(uint64_t seed) : random_(seed) {
    google::protobuf::FileDescriptorSet set;
    INVARIANT(set.ParseFromString(Bytes(wire::descriptor_set())), "the descriptor set parses");
    for (const auto& file : set.file()) pool_.BuildFile(file);
    type_ = pool_.FindMessageTypeByName("kelbrant.v1.MetaCommand");
  }

  int kinds() const { return type_->field_count(); }

  Bytes next(int kind) {
    const std::unique_ptr<Message> message(factory_.GetPrototype(type_)->New());
    fill(*message->GetReflection()->MutableMessage(message.get(), type_->field(kind)));
    return message->SerializeAsString();
  }

 private:
  using Message = google::protobuf::Message;
  using Field = google::protobuf::FieldDescriptor;

  void fill(Message& message) {
    for (int i = 0; i < message.GetDescriptor()->field_count(); ++i) {
      const Field* const field = message.GetDescriptor()->field(i);
      for (uint64_t n = random_.below(field->is_repeated() ? 3 : 8); n > 0; n = n < 3 ? n - 1 : 0) {
        put(message, field);
      }
    }
  }

  void put(Message& message, const Field* field) {
    using R = google::protobuf::Reflection;
    const R& reflection = *message.GetReflection();
    const auto set = [&](auto one, auto add, auto value) {
      (reflection.*(field->is_repeated() ? add : one))(&message, field, value);
    };
    const uint64_t number = random_.one_in(10) ? random_.next() : random_.below(8);
    switch (field->cpp_type()) {
      case Field::CPPTYPE_BOOL:
        return set(&R::SetBool, &R::AddBool, number % 2);
      case Field::CPPTYPE_INT32:
        return set(&R::SetInt32, &R::AddInt32, number);
      case Field::CPPTYPE_UINT32:
        return set(&R::SetUInt32, &R::AddUInt32, number);
      case Field::CPPTYPE_INT64:
        return set(&R::SetInt64, &R::AddInt64, number);
      case Field::CPPTYPE_UINT64:
        return set(&R::SetUInt64, &R::AddUInt64, number);
      case Field::CPPTYPE_FLOAT:
        return set(&R::SetFloat, &R::AddFloat, number / 2.0f);
      case Field::CPPTYPE_DOUBLE:
        return set(&R::SetDouble, &R::AddDouble, number / 2.0);
      case Field::CPPTYPE_ENUM:
        return set(&R::SetEnumValue, &R::AddEnumValue, static_cast<int>(number));
      case Field::CPPTYPE_STRING:
        return set(&R::SetString, &R::AddString,
                   std::string(random_.one_in(10) ? 70'000 : 1, 'a' + number % 4));
      case Field::CPPTYPE_MESSAGE:
        return fill(field->is_repeated() ? *reflection.AddMessage(&message, field)
                                         : *reflection.MutableMessage(&message, field));
    }
  }

  Random random_;
  google::protobuf::DescriptorPool pool_;
  google::protobuf::DynamicMessageFactory factory_;
  const google::protobuf::Descriptor* type_;
};

TEST(MetaReplicaTest, NoCommandStopsOrPartsTwoReplicas) {
  const uint64_t seed = test_seed();
  RandomCommands commands(seed);
  Random random(seed);
  TestState replicas[2];
  const TempDir dir;
  ASSERT_EQ(commands.kinds(), 31);
  for (raft::Index index = 1; index <= 3000; ++index) {
    const raft::Entry entry{
        .term = 1,
        .index = index,
        .data = std::make_shared<const Bytes>(commands.next(random.below(commands.kinds())))};
    Bytes replies[2];
    for (int i : {0, 1}) {
      auto reply = replicas[i].applier().apply(entry);
      ASSERT_OK(reply) << "command " << index;
      replies[i] = *reply;
      ASSERT_OK(replicas[i].applier().on_applied_batch());
    }
    ASSERT_EQ(replies[0], replies[1]);
    if (random.one_in(300)) replicas[1].restart();
    if (random.one_in(300)) {
      const std::string image = dir / std::to_string(index);
      ASSERT_OK(must(replicas[0].applier().open_snapshot())(image));
      ASSERT_OK(replicas[1].applier().restore_from_file(image));
    }
  }
  EXPECT_EQ(must(storage::export_shard(replicas[0].store, kMetaShard)),
            must(storage::export_shard(replicas[1].store, kMetaShard)));
  EXPECT_EQ(must(replicas[1].applier().durable_marker()), (raft::SnapshotMeta{{}, 3000, 1}));
  EXPECT_EQ(replicas[0].routing->current()->table(), replicas[1].routing->current()->table());
}

}  // namespace
}  // namespace kelbrant::meta
