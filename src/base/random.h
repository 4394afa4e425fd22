// Pseudo-random numbers: a seed gives the same ones on every machine and with every compiler. They
// are not for secrets: keys and nonces come from `fill_secure_random`.

#pragma once

#include <cstdint>
#include <span>

namespace kelbrant {

// SplitMix64. One thread at a time.
class Random {
 public:
  constexpr explicit Random(uint64_t seed) : state_(seed) {}

  constexpr uint64_t next() {
    uint64_t mixed = state_ += 0x9e3779b97f4a7c15;
    mixed = (mixed ^ (mixed >> 30)) * 0xbf58476d1ce4e5b9;
    mixed = (mixed ^ (mixed >> 27)) * 0x94d049bb133111eb;
    return mixed ^ (mixed >> 31);
  }

  // In [0, bound); the bound is not 0.
  constexpr uint64_t below(uint64_t bound) { return next() % bound; }

  // In [low, high).
  constexpr uint64_t between(uint64_t low, uint64_t high) { return low + below(high - low); }

  constexpr bool one_in(uint64_t n) { return below(n) == 0; }

 private:
  uint64_t state_;
};

// A seed from the operating system, different at every call.
uint64_t fresh_seed();

// Cryptographically secure random bytes. Aborts if the operating system has none.
void fill_secure_random(std::span<uint8_t> bytes);

}  // namespace kelbrant
