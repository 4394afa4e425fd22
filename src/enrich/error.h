// Why an episode could not be enriched. The text of the last failure is kept in the checkpoint of
// an episode that is given up, where operators read it.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "exec/engine_error.h"
#include "graph/error.h"
#include "inference/model/error.h"
#include "inference/prompts/registry.h"

namespace kelbrant::enrich {

class EnrichError {
 public:
  // What can be done about it.
  enum class Remedy : uint8_t {
    kRetry,  // the stage failed; after some attempts the episode is given up
    kWait,   // the model cannot be reached, or refuses the key: no fault of the episode
    kLeave,  // this node cannot work on the shard now; the next leader goes on from the store
  };

  EnrichError(const graph::GraphError& cause);
  EnrichError(const rivize::Error& cause) : EnrichError(graph::GraphError(cause)) {}
  EnrichError(const inference::InferError& cause);
  EnrichError(const inference::PromptError& cause)
      : EnrichError("prompt render failed: " + cause.message()) {}

  // A batch that was not committed, be it that the builder refused or the state machine.
  static EnrichError commit(const exec::EngineError& cause);
  static EnrichError serialize(std::string_view why);
  static EnrichError unknown_state(int32_t state);
  static EnrichError stage_context(std::string_view what);
  static EnrichError candidate_lookup(std::string_view why);

  Remedy remedy() const { return remedy_; }
  const std::string& message() const { return message_; }

 private:
  explicit EnrichError(std::string message, Remedy remedy = Remedy::kRetry)
      : remedy_(remedy), message_(std::move(message)) {}

  Remedy remedy_;
  std::string message_;
};

template <typename T = void>
using Result = kelbrant::Result<T, EnrichError>;

// For a builder that the engine runs inside the write gate.
exec::ExecError to_exec_error(const EnrichError& error);

}  // namespace kelbrant::enrich
