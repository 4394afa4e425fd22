// Where the pipeline reports what it did: one record for a call, an enrichment stage or a model
// call. The node's debug log is the sink that keeps them. Capture is mostly off, so callers ask
// `enabled` before rendering any text.

#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

namespace kelbrant {

// The numbers are those of the published enumerations less one, since here nothing is unset.
enum class DebugStatus : uint8_t { kOk, kError, kSkipped };
enum class DebugCategory : uint8_t { kApi, kEnrichment, kDream, kSearch, kError, kLlm };
enum class DebugStage : uint8_t {
  kAddEpisode,
  kAddDocument,
  kExecuteCypher,
  kSearch,
  kExtraction,
  kReflexion,
  kResolver,
  kFacts,
  kTemporal,
  kInvalidator,
  kPersist,
  kReviewer,
  kSummarizer,
  kDreamer,
  kDedup,
  kContradiction,
  kDecay,
  kReplay,
  kReindexing,
  kSimulation,
  kReranker,
  kLlmCall,
  kBudget,
};

// Texts that do not apply to a stage stay empty.
struct DebugRecord {
  std::string group_id;
  std::string session_id;
  std::string title;
  std::string input_summary;
  std::string output_summary;
  std::string artifact_summary;
  std::string input_full;
  std::string output_full;
  std::string artifact_full;
  std::string error;
  std::array<uint8_t, 16> trace_id{};  // the same for all records of one episode, job or call
  int64_t duration_us = 0;
  DebugStatus status = DebugStatus::kOk;
  DebugCategory category = DebugCategory::kApi;
  DebugStage stage = DebugStage::kAddEpisode;
};

// The time from `start` until now, for `duration_us`.
int64_t us_since(std::chrono::steady_clock::time_point start);

// Any thread may use a sink. Neither operation waits or fails.
class DebugSink {
 public:
  virtual ~DebugSink() = default;

  virtual void emit(DebugRecord record) = 0;
  virtual bool enabled() const { return false; }
};

// Drops everything.
std::shared_ptr<DebugSink> noop_sink();

// For code that is handed no sink of its own, such as the accounting of model calls. Until the node
// installs its log this is the no-op sink.
std::shared_ptr<DebugSink> global_sink();
void install_global_sink(std::shared_ptr<DebugSink> sink);

}  // namespace kelbrant
