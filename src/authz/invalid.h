// The error of a token, or a part of one, that is not as it has to be.

#pragma once

#include <string>
#include <utility>

#include "base/result.h"

namespace kelbrant::authz {

inline std::unexpected<Error> invalid(std::string why) {
  return fail(Error(Error::kInvalidArgument, std::move(why)));
}

}  // namespace kelbrant::authz
