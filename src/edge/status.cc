#include "edge/status.h"

#include <utility>

#include <fmt/core.h>

#include "wire/codec.h"
#include "wire/pb/query.h"

namespace kelbrant::edge {

Status invalid_argument(std::string text) {
  return {StatusCode::kInvalidArgument, std::move(text)};
}

Status deadline_exceeded(std::string text) {
  return {StatusCode::kDeadlineExceeded, std::move(text)};
}

Status not_found(std::string text) { return {StatusCode::kNotFound, std::move(text)}; }

Status already_exists(std::string text) { return {StatusCode::kAlreadyExists, std::move(text)}; }

Status permission_denied(std::string text) {
  return {StatusCode::kPermissionDenied, std::move(text)};
}

Status resource_exhausted(std::string text) {
  return {StatusCode::kResourceExhausted, std::move(text)};
}

Status failed_precondition(std::string text) {
  return {StatusCode::kFailedPrecondition, std::move(text)};
}

Status aborted(std::string text) { return {StatusCode::kAborted, std::move(text)}; }

Status unimplemented(std::string text) { return {StatusCode::kUnimplemented, std::move(text)}; }

Status internal(std::string text) { return {StatusCode::kInternal, std::move(text)}; }

Status unavailable(std::string text) { return {StatusCode::kUnavailable, std::move(text)}; }

Status unauthenticated(std::string text) { return {StatusCode::kUnauthenticated, std::move(text)}; }

Status resource_exhausted_status(uint32_t retry_after_ms) {
  return {StatusCode::kResourceExhausted,
          fmt::format("shard write queue saturated; retry after {} ms", retry_after_ms),
          wire::encode(pb::RoutingError::resource_exhausted({.retry_after_ms = retry_after_ms}))};
}

}  // namespace kelbrant::edge
