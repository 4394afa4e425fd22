// For the body of a loop that polls: lets the core's other thread run, and saves power.

#pragma once

namespace kelbrant {

inline void relax_cpu() {
#if defined(__x86_64__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

}  // namespace kelbrant
