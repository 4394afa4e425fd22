// The fixture for tests that search: a shard in memory with its engine, and short ways to fill it.
// Elements go by numbers, which are also the order of their uuids.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "exec/engine.h"
#include "wire/pb/effects.h"
#include "wire/pb/search.h"

namespace kelbrant::exec {

class EmbeddedRaftNode;

pb::NodeRecord entity(uint64_t number, std::string name, std::string_view group = "g1");
pb::NodeRecord episode(uint64_t number, std::string content, int64_t valid_at_us,
                       std::string_view group = "g1");
pb::EdgeRecord fact(uint64_t number, uint64_t source, uint64_t target, std::string text = "",
                    std::string_view group = "g1");

class SearchedShard {
 public:
  explicit SearchedShard(uint32_t id = 0, std::shared_ptr<const ShardRouter> router = nullptr);
  ~SearchedShard();

  void put(std::vector<pb::Effect> effects);
  void put(pb::NodeRecord node) { put({pb::Effect::put_node(std::move(node))}); }
  void put(pb::EdgeRecord edge) { put({pb::Effect::put_edge(std::move(edge))}); }
  void put_vector(uint64_t element, std::vector<float> vector, uint32_t kind = 0);

  const std::shared_ptr<Engine>& engine() const { return engine_; }

 private:
  FaultFileSystem disk_{test_seed()};
  std::unique_ptr<EmbeddedRaftNode> raft_;
  std::shared_ptr<Engine> engine_;
};

// The numbers of the results, the best first.
std::vector<uint64_t> numbers(const std::vector<pb::ScoredResult>& results);

}  // namespace kelbrant::exec
