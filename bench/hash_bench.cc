// BLAKE3 against OpenSSL's one-shot SHA-256, at the sizes of a row key and of an artifact.

#include <fmt/core.h>
#include <openssl/evp.h>

#include "base/hash/blake3.h"
#include "duel.h"

namespace kelbrant {
namespace {

struct Workload {
  const char* name;
  size_t size;
  int calls_per_round;
  double goal;
};

constexpr Workload kWorkloads[] = {{"blake3-48", 48, 20'000, 2}, {"blake3-256k", 256 << 10, 40, 3}};

Blake3Digest sha256(ByteView input) {
  Blake3Digest digest;
  EVP_Digest(input.data(), input.size(), digest.data(), nullptr, EVP_sha256(), nullptr);
  return digest;
}

void run(const Workload& workload) {
  const Bytes input(workload.size, 'x');
  const auto [ours, theirs] = bench::duel(
      workload.calls_per_round, [&] { return blake3(input); }, [&] { return sha256(input); });
  fmt::print("{:<12} {:>9.1f} ns   SHA-256 {:>9.1f} ns   {:.2f} times as fast (goal {})\n",
             workload.name, ours, theirs, theirs / ours, workload.goal);
}

}  // namespace
}  // namespace kelbrant

int main() {
  for (const auto& workload : kelbrant::kWorkloads) kelbrant::run(workload);
}
