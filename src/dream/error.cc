#include "dream/error.h"

#include <fmt/core.h>

#include "enrich/error.h"

namespace kelbrant::dream {
namespace {

// What enrichment leaves to the next leader is not the fault of a dream job, either.
bool is_fault_of_work(const enrich::EnrichError& error) {
  return error.remedy() != enrich::EnrichError::Remedy::kLeave;
}

}  // namespace

DreamError::DreamError(const graph::GraphError& cause)
    : DreamError(Kind::kGraph, cause.message(), is_fault_of_work(cause)) {}

DreamError DreamError::commit(const exec::EngineError& cause) {
  return {Kind::kCommit, "committing dream batch failed: " + cause.message(),
          is_fault_of_work(enrich::EnrichError::commit(cause))};
}

DreamError DreamError::unknown_op(int32_t op) {
  return {Kind::kUnknownOp, fmt::format("dream job has an unknown op discriminant {}", op)};
}

DreamError DreamError::immutable(std::string_view group_id) {
  return {Kind::kImmutable,
          fmt::format("dream scope group:{} is immutable (dream_policy: immutable)", group_id)};
}

DreamError DreamError::malformed_uuid(std::string_view what) {
  return {Kind::kMalformedUuid, fmt::format("dream job uuid is malformed: {}", what)};
}

DreamError DreamError::stage_failed(std::string_view what) {
  return {Kind::kStageFailed, fmt::format("dream op stage failed: {}", what)};
}

}  // namespace kelbrant::dream
