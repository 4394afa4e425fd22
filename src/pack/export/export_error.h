// Why a group was not exported, as the client learns it.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "pack/format/pack_error.h"
#include "rivize/error.h"
#include "wire/codec.h"
#include "wire/status.h"

namespace kelbrant::pack {

class PackExportError {
 public:
  // The request is invalid, or the group's content cannot be made into a pack.
  static PackExportError refused(std::string text) {
    return {wire::StatusCode::kInvalidArgument, std::move(text)};
  }
  static PackExportError invalid_stored(std::string_view field);
  static PackExportError limit_exceeded(std::string_view limit, uint64_t observed, uint64_t most);
  // Names no record, since the caller may not be allowed to know of it.
  static PackExportError scope_crossing();

  PackExportError(const Error& error);
  PackExportError(const rivize::Error& error) : PackExportError(Error(error)) {}
  PackExportError(const wire::DecodeError& error);
  PackExportError(const PackError& error);

  std::string message() const { return status_.message(); }
  operator const wire::Status&() const { return status_; }

 private:
  PackExportError(wire::StatusCode code, std::string text) : status_{code, std::move(text)} {}

  wire::Status status_;
};

template <typename T = void>
using ExportResult = kelbrant::Result<T, PackExportError>;

inline std::unexpected<PackExportError> invalid_stored(std::string_view field) {
  return fail(PackExportError::invalid_stored(field));
}

}  // namespace kelbrant::pack
