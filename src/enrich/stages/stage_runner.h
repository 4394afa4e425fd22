// What a worker runs: the stages of enrichment, or a stand-in of its tests.

#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "enrich/error.h"
#include "enrich/transitions.h"
#include "exec/write/changes.h"
#include "inference/model/backend.h"

namespace kelbrant::enrich {

// Any thread may use it.
class StageRunner {
 public:
  virtual ~StageRunner() = default;

  // The output of the stage that leads to `target` for each of the episodes, which are all in the
  // state before it, or why that one has none. Those of one group share the model calls; no call
  // has texts of two groups. An error of the whole may still be due to a single episode.
  virtual Result<std::vector<Result<Bytes>>> run(pb::EnrichState target,
                                                 std::span<const Episode> episodes,
                                                 const inference::CallOptions& options) const = 0;

  // Whether others have since written what `run` would have asked about. Only resolution and
  // invalidation depend on that. It searches, and asks no model but the embedder.
  virtual Result<bool> is_stale(pb::EnrichState target, const Episode& episode, ByteView output,
                                const inference::CallOptions& options) const = 0;

  // Changes the graph by the output, inside the write gate, from the records as they are by then:
  // others may have written since the stage ran. So there is no model call, search or embedding
  // here. `episode` has its checkpoint as it is under the gate, still in the state before `target`.
  // Returns what the checkpoint keeps for the next stage, in place of what `run` gave. An episode
  // that is given up goes to FAILED, with the last error.
  virtual Result<Bytes> write(exec::GraphChanges& changes, pb::EnrichState target,
                              const Episode& episode, Bytes output) const = 0;
};

}  // namespace kelbrant::enrich
