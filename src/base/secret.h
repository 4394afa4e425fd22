// Memory for keys and other secrets, wiped when it is destroyed.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include <string.h>

#include "base/bytes.h"

namespace kelbrant {

template <size_t kSize>
struct Secret {
  Secret() = default;
  Secret(const Secret&) = delete;
  Secret& operator=(const Secret&) = delete;
  ~Secret() { ::explicit_bzero(bytes.data(), bytes.size()); }

  ByteView view() const { return as_view(bytes); }

  std::array<uint8_t, kSize> bytes{};
};

}  // namespace kelbrant
