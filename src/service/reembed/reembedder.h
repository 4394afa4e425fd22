// Embeds the stored texts again when the cluster's embedder is replaced by one whose vectors have
// another length. Until that is done, vector search cannot find them.
//
// `SetEmbedder` marks such a migration in the cluster's configuration. Each node then embeds the
// names and facts of the shards that it leads anew, a few at a time, while clients read and write.
// Finished vectors are known by their length, so no text is embedded twice, not even after a crash.
// The mark is cleared by a node that sees all shards and finds nothing left.

#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <utility>

#include "base/threads/periodic_thread.h"
#include "cluster/coordinator.h"
#include "exec/engine.h"
#include "inference/role_backend.h"
#include "raft/leadership.h"
#include "service/models/model_config.h"
#include "service/reembed/outdated_vectors.h"

namespace kelbrant::service {

struct ReembedSources {
  std::shared_ptr<const cluster::Coordinator> coordinator;
  std::shared_ptr<const raft::GroupLeadership> leadership;
  std::shared_ptr<const ModelConfig> config;
  std::shared_ptr<const inference::SharedRoleRegistry> roles;
  inference::SharedBackend embedder;  // always the one that `roles` has
};

class Reembedder {
 public:
  static constexpr size_t kBatchSize = 64;

  // Works on a thread of its own until it is destroyed, and looks this often whether there is
  // something to do.
  explicit Reembedder(ReembedSources sources,
                      std::chrono::nanoseconds period = std::chrono::seconds(30));
  ~Reembedder();

 private:
  template <typename T = void>
  using Result = kelbrant::Result<T, std::string>;

  // How far the vectors of one kind in a shard have been looked through.
  struct Progress {
    std::optional<storage::Uuid16> last;  // outdated one that was found; none yet in this round
    bool is_clean = false;                // a whole round has found none
  };
  struct Migration {
    uint64_t version = 0;  // of the configuration
    pb::EmbedderConfig embedder;
    // Whether its last vector had the right length. If not, one text is enough to try it again.
    bool fits = true;
    std::map<std::pair<uint32_t, uint8_t>, Progress> progress;  // by shard and kind
  };

  std::chrono::nanoseconds pass();
  bool is_leading(const exec::Engine& engine) const;

  // Embeds anew what is outdated, and returns how much that was.
  Result<uint64_t> migrate(exec::Engine& engine, uint8_t kind, Progress& progress);
  Result<std::vector<OutdatedVector>> find_next(exec::Engine& engine, const VectorSet& vectors,
                                                const Progress& progress) const;
  static Result<> replace(exec::Engine& engine, const VectorSet& vectors,
                          const std::vector<OutdatedVector>& outdated,
                          std::vector<inference::Embedding> embeddings);

  // Leaves out the texts that the model refuses, such as ones that are too long for it: they must
  // not keep the others waiting. `refusal` is then the reason of the last.
  Result<std::vector<inference::Embedding>> embed(std::vector<OutdatedVector>& outdated,
                                                  std::optional<std::string>& refusal);

  // Looks on in the replica of a shard that another node migrates.
  void look_through(exec::Engine& engine, uint8_t kind, Progress& progress) const;

  bool is_done() const;
  void clear_mark() const;

  const ReembedSources sources_;
  const std::chrono::nanoseconds period_;
  std::stop_source stop_;
  Migration migration_;  // the one under way

  std::optional<PeriodicThread> thread_;  // from its start, the only one to touch the above
};

}  // namespace kelbrant::service
