#include "enrich/error.h"

#include <fmt/core.h>

namespace kelbrant::enrich {

Error stage_failed(std::string_view what) {
  return {Error::kInternal, fmt::format("enrichment stage context error: {}", what)};
}

Error not_serialized(std::string_view why) {
  return {Error::kInternal, fmt::format("serializing stage output blob failed: {}", why)};
}

Error commit_failed(const Error& cause) {
  return cause.within("committing enrichment batch failed");
}

}  // namespace kelbrant::enrich
