#include "base/build_info/build_info.h"

#include "base/build_info/stamp.h"

namespace kelbrant::build_info {

std::string_view version() { return KELBRANT_VERSION; }

std::string_view revision() { return KELBRANT_REVISION; }

std::string_view time() { return KELBRANT_BUILD_TIME " UTC"; }

std::string_view line() {
  return KELBRANT_VERSION "@" KELBRANT_REVISION " built " KELBRANT_BUILD_TIME " UTC";
}

}  // namespace kelbrant::build_info
