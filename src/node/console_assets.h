// The files of the browser console, compiled into the program. The build of web/ makes them.

#pragma once

#include <span>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant::node {

struct Asset {
  std::string_view path;  // below the console's build folder: "assets/index-1a2b.js"
  std::string_view content_type;
  ByteView data;
};

class Assets {
 public:
  // Sorted by path, for as long as the process lives.
  explicit constexpr Assets(std::span<const Asset> files) : files_(files) {}

  // Null if there is none. A backslash counts as a slash.
  const Asset* get(std::string_view path) const;

 private:
  std::span<const Asset> files_;
};

// Defined by the library that web/ builds.
Assets console_assets();

}  // namespace kelbrant::node
