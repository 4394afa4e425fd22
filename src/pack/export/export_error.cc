#include "pack/export/export_error.h"

#include <utility>

#include <fmt/format.h>

namespace kelbrant::pack {

std::unexpected<Error> refused(std::string text) {
  return fail(Error(Error::kInvalidArgument, std::move(text)));
}

std::unexpected<Error> invalid_stored(std::string_view field) {
  return refused(fmt::format("stored record has an invalid {}", field));
}

std::unexpected<Error> unknown_schema(std::string_view kind, uint32_t id) {
  return fail(Error(Error::kInternal,
                    fmt::format("stored record references unknown schema {} id {}", kind, id)));
}

std::unexpected<Error> limit_exceeded(std::string_view limit, uint64_t observed, uint64_t most) {
  return fail(Error(Error::kResourceExhausted,
                    fmt::format("pack export limit exceeded for {}: observed {}, limit {}", limit,
                                observed, most)));
}

}  // namespace kelbrant::pack
