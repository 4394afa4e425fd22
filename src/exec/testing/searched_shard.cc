#include "exec/testing/searched_shard.h"

#include <utility>

#include "exec/replica/embedded_node.h"
#include "exec/value.h"
#include "graph/builtins/names.h"
#include "storage/pvalue.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"
#include "wire/pb/search.h"

namespace kelbrant::exec {

using storage::AclTag;
using storage::numbered_uuid;

pb::NodeRecord entity(uint64_t number, std::string name, std::string_view group) {
  return {.uuid = numbered_uuid(number).to_bytes(),
          .labels = {graph::labels::kEntity},
          .name = std::move(name),
          .group_id = std::string(group),
          .acl_tag = AclTag::group_for(group).to_bytes(),
          .created_at_us = 1};
}

pb::NodeRecord episode(uint64_t number, std::string content, int64_t valid_at_us,
                       std::string_view group) {
  pb::NodeRecord node = entity(number, "", group);
  node.labels = {graph::labels::kEpisodic};
  node.attributes.insert_or_assign("content", storage::to_pvalue(Value(std::move(content))));
  node.attributes.insert_or_assign("valid_at", storage::to_pvalue(Value(valid_at_us)));
  return node;
}

pb::EdgeRecord fact(uint64_t number, uint64_t source, uint64_t target, std::string text,
                    std::string_view group) {
  return {.edge_uuid = numbered_uuid(number).to_bytes(),
          .etype = graph::etypes::kRelatesTo,
          .src = numbered_uuid(source).to_bytes(),
          .dst = numbered_uuid(target).to_bytes(),
          .fact = std::move(text),
          .group_id = std::string(group),
          .acl_tag = AclTag::group_for(group).to_bytes(),
          .t_created_us = 1};
}

SearchedShard::SearchedShard(uint32_t id, std::shared_ptr<const ShardRouter> router) {
  storage::StoreOptions options;
  options.file_system = &disk_;
  const std::shared_ptr<storage::Store> store = must(storage::Store::open("/data", options));
  const auto machine = std::make_shared<graph::StateMachine>();
  raft_ = must(EmbeddedRaftNode::open_single_voter(store, "/raft", id, machine, disk_));
  engine_ = std::make_shared<Engine>(EngineShard{id, store, machine, raft_->group()},
                                     EngineCollaborators{std::move(router)});
}

SearchedShard::~SearchedShard() = default;

void SearchedShard::put(std::vector<pb::Effect> effects) {
  must(engine_->commit(CommitMode::kForeground, {.effects = std::move(effects)}));
}

void SearchedShard::put_vector(uint64_t element, std::vector<float> vector, uint32_t kind) {
  put({pb::Effect::set_vector(
      {.vkind = kind, .uuid = numbered_uuid(element).to_bytes(), .values = std::move(vector)})});
}

std::vector<uint64_t> numbers(const std::vector<pb::ScoredResult>& results) {
  std::vector<uint64_t> numbers;
  for (const pb::ScoredResult& result : results) {
    numbers.push_back(load_be<uint64_t>(&storage::parse_uuid(result.uuid)->bytes[8]));
  }
  return numbers;
}

}  // namespace kelbrant::exec
