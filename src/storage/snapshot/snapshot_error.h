// Why a snapshot could not be written or installed.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include <fmt/core.h>

#include "base/files/file.h"
#include "base/result.h"
#include "rivize/error.h"

namespace kelbrant::storage {

class SnapshotError {
 public:
  enum class Kind : uint8_t {
    kVesk,
    kIo,  // of the file, or of the compression
    kScan,
    kTruncated,
    kUnknownCf,
  };

  SnapshotError(const rivize::Error& error) : SnapshotError(Kind::kVesk, error.message()) {}
  SnapshotError(const IoError& error) : SnapshotError(Kind::kIo, error.message()) {}

  static SnapshotError scan(std::string_view reason) {
    return {Kind::kScan, fmt::format("snapshot scan failed: {}", reason)};
  }
  // `part` is "key" or "value".
  static SnapshotError truncated(std::string_view part) {
    return {Kind::kTruncated, fmt::format("snapshot frame truncated: {}", part)};
  }
  static SnapshotError unknown_cf(uint8_t id) {
    return {Kind::kUnknownCf, fmt::format("snapshot frame names unknown cf id {}", id)};
  }

  Kind kind() const { return kind_; }
  const std::string& message() const { return message_; }

 private:
  SnapshotError(Kind kind, std::string message) : kind_(kind), message_(std::move(message)) {}

  Kind kind_;
  std::string message_;
};

template <typename T = void>
using SnapshotResult = kelbrant::Result<T, SnapshotError>;

}  // namespace kelbrant::storage
