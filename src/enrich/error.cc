#include "enrich/error.h"

#include <optional>

#include <fmt/core.h>

namespace kelbrant::enrich {
namespace {

using Remedy = EnrichError::Remedy;

// The disk or the node is at fault, not what was read or written.
constexpr auto kOfStorage = graph::GraphError::Kind::kVesk;

Remedy remedy_of(const exec::EngineError& error) {
  const exec::ExecError* cause = error.exec_error();
  if (!cause) return Remedy::kLeave;
  if (cause->graph_kind() == kOfStorage) return Remedy::kLeave;
  const auto apply = cause->apply_kind();
  const bool is_refused = !apply || *apply == graph::ApplyError::Kind::kRejected ||
                          *apply == graph::ApplyError::Kind::kGraph;
  return is_refused ? Remedy::kRetry : Remedy::kLeave;
}

}  // namespace

EnrichError::EnrichError(const graph::GraphError& cause)
    : EnrichError(cause.message(), cause.kind() == kOfStorage ? Remedy::kLeave : Remedy::kRetry) {}

EnrichError::EnrichError(const inference::InferError& cause)
    : EnrichError(cause.message(), cause.is_of_provider() ? Remedy::kWait : Remedy::kRetry) {}

EnrichError EnrichError::commit(const exec::EngineError& cause) {
  return EnrichError("committing enrichment batch failed: " + cause.message(), remedy_of(cause));
}

EnrichError EnrichError::serialize(std::string_view why) {
  return EnrichError(fmt::format("serializing stage output blob failed: {}", why));
}

EnrichError EnrichError::unknown_state(int32_t state) {
  return EnrichError(
      fmt::format("enrichment checkpoint has an unknown state discriminant {}", state));
}

EnrichError EnrichError::stage_context(std::string_view what) {
  return EnrichError(fmt::format("enrichment stage context error: {}", what));
}

EnrichError EnrichError::candidate_lookup(std::string_view why) {
  return EnrichError(fmt::format("enrichment candidate lookup failed: {}", why));
}

exec::ExecError to_exec_error(const EnrichError& error) {
  return exec::ExecError::type(error.message());
}

}  // namespace kelbrant::enrich
