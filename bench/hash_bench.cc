// BLAKE3 against OpenSSL's one-shot SHA-256, at the sizes of a row key and of an artifact.

#include <algorithm>
#include <chrono>
#include <limits>

#include <benchmark/benchmark.h>
#include <fmt/core.h>
#include <openssl/evp.h>

#include "base/blake3.h"

namespace kelbrant {
namespace {

struct Workload {
  const char* name;
  size_t size;
  int calls_per_round;
  double goal;
};

constexpr Workload kWorkloads[] = {{"blake3-48", 48, 20'000, 2}, {"blake3-256k", 256 << 10, 40, 3}};
constexpr int kRounds = 50;

template <typename Call>
double nanoseconds_per_call(int calls, Call call) {
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < calls; ++i) benchmark::DoNotOptimize(call());
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start)
             .count() /
         calls;
}

Blake3Digest sha256(ByteView input) {
  Blake3Digest digest;
  EVP_Digest(input.data(), input.size(), digest.data(), nullptr, EVP_sha256(), nullptr);
  return digest;
}

// The two take turns and each keeps its best round, so that other load on the machine favours
// neither.
void run(const Workload& workload) {
  const Bytes input(workload.size, 'x');
  const int calls = workload.calls_per_round;
  double ours = std::numeric_limits<double>::max(), theirs = ours;
  for (int round = 0; round < kRounds; ++round) {
    ours = std::min(ours, nanoseconds_per_call(calls, [&] { return blake3(input); }));
    theirs = std::min(theirs, nanoseconds_per_call(calls, [&] { return sha256(input); }));
  }
  fmt::print("{:<12} {:>9.1f} ns   SHA-256 {:>9.1f} ns   {:.2f} times as fast (goal {})\n",
             workload.name, ours, theirs, theirs / ours, workload.goal);
}

}  // namespace
}  // namespace kelbrant

int main() {
  for (const auto& workload : kelbrant::kWorkloads) kelbrant::run(workload);
}
