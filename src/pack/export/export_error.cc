#include "pack/export/export_error.h"

#include <fmt/format.h>

namespace kelbrant::pack {

using wire::StatusCode;

PackExportError PackExportError::invalid_stored(std::string_view field) {
  return refused(fmt::format("stored record has an invalid {}", field));
}

PackExportError PackExportError::limit_exceeded(std::string_view limit, uint64_t observed,
                                                uint64_t most) {
  return {StatusCode::kResourceExhausted,
          fmt::format("pack export limit exceeded for {}: observed {}, limit {}", limit, observed,
                      most)};
}

PackExportError PackExportError::scope_crossing() {
  return {StatusCode::kPermissionDenied, "selected pack content crosses visibility"};
}

PackExportError::PackExportError(const Error& error)
    : PackExportError(StatusCode::kInternal, "logical pack export: " + error.message()) {}

PackExportError::PackExportError(const wire::DecodeError& error)
    : PackExportError(StatusCode::kInternal,
                      "logical pack export: invalid stored protobuf: " + error.message()) {}

PackExportError::PackExportError(const PackError& error)
    : PackExportError(refused("canonical pack export: " + error.message())) {}

}  // namespace kelbrant::pack
