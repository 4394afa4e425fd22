// The error of every read of the graph and of the state machine that writes it. Its kind says whose
// fault it is: the batch's, which every replica then rejects alike, or this node's disk or data.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "rivize/error.h"
#include "wire/codec.h"

namespace kelbrant::graph {

class GraphError {
 public:
  enum class Kind : uint8_t {
    kVesk,
    kDecode,
    kShardMismatch,  // from here on, the batch is at fault
    kMissingEndpoint,
    kEmptyEffect,
    kUnknownWriteOrigin,
    kPrivilegedWriteOrigin,
    kImmutablePackRecord,
    kInvalidBatch,
    kResourceLimit,
    kMalformed,  // this node's data, as in the first two
  };

  // Faults of the engine and of stored data.
  GraphError(const rivize::Error& cause);
  GraphError(const wire::DecodeError& cause);
  static GraphError malformed(std::string_view what);

  // Faults of a batch.
  static GraphError shard_mismatch(uint32_t expected, uint32_t found);
  static GraphError missing_endpoint(std::string_view which);
  static GraphError empty_effect();
  static GraphError unknown_write_origin(int32_t origin);
  static GraphError privileged_write_origin(int32_t origin);
  static GraphError immutable_pack_record();
  static GraphError invalid_batch(std::string_view what);
  static GraphError resource_limit(std::string_view counter);
  static GraphError too_large_write();  // also `kResourceLimit`

  Kind kind() const { return kind_; }
  const std::string& message() const { return message_; }

  // Every replica rejects such a batch.
  bool is_fault_of_batch() const {
    return kind_ >= Kind::kShardMismatch && kind_ < Kind::kMalformed;
  }

  // What the engine answered, for `kVesk`.
  std::optional<rivize::Error::Kind> engine_kind() const { return engine_kind_; }

 private:
  GraphError(Kind kind, std::string message, std::optional<rivize::Error::Kind> engine_kind = {})
      : kind_(kind), engine_kind_(engine_kind), message_(std::move(message)) {}

  Kind kind_;
  std::optional<rivize::Error::Kind> engine_kind_;
  std::string message_;
};

template <typename T = void>
using Result = kelbrant::Result<T, GraphError>;

}  // namespace kelbrant::graph
