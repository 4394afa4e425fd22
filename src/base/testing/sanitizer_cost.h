#pragma once

namespace kelbrant {

// How many times as much stack and time code takes under a sanitizer, roughly.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr int kSanitizerCost = 10;
#else
inline constexpr int kSanitizerCost = 1;
#endif

}  // namespace kelbrant
