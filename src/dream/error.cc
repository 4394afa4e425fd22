#include "dream/error.h"

#include <fmt/core.h>

namespace kelbrant::dream {

Error stage_failed(std::string_view what) {
  return {Error::kInternal, fmt::format("dream op stage failed: {}", what)};
}

Error commit_failed(const Error& cause) { return cause.within("committing dream batch failed"); }

}  // namespace kelbrant::dream
