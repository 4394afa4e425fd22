// Lets another implementation of the format hold itself against this one:
//
//   pack_exchange write SEED FILE   writes a random pack
//   pack_exchange read FILE         prints its CID, its items in hexadecimal, and who has signed it

#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/core.h>

#include "authz/proofs/publication.h"
#include "base/clock.h"
#include "base/files/file.h"
#include "base/text/hex.h"
#include "pack/format/reader.h"
#include "pack/format/testing/packs.h"

namespace kelbrant::pack {
namespace {

Result<> write(uint64_t seed, const std::string& path) {
  Random random(seed);
  const CanonicalPack pack = TRY(Sample::random(random, random.below(40)).pack());
  TRY(PackWriter(FileSystem::real(), {}).write_pack(path, pack));
  return {};
}

void print_signer(const pb::PackAttestation& attestation, const PackReader& reader) {
  const pb::PackManifest& manifest = reader.manifest();
  authz::PublicationBinding binding{.pack_cid = reader.semantic_cid().to_bytes(),
                                    .semantic_version = manifest.core->semantic_version,
                                    .created_at_us = manifest.core->created_at_us};
  manifest.manifest_digest.copy(reinterpret_cast<char*>(binding.manifest_digest.data()),
                                binding.manifest_digest.size());
  const auto claims = authz::verify_publication_attestation(attestation.envelope, binding,
                                                            Clock::system().now_ms() / 1000);
  if (!claims) {
    fmt::print("refused {}\n", claims.error().message());
  } else {
    fmt::print("{} {}\n", claims->expired ? "expired" : "signed", claims->issuer);
  }
}

Result<> read(const std::string& path) {
  const auto file = FileSystem::real().open(path, OpenMode::kRead);
  if (!file) return refuse<PackError::kIo>("header", file.error().message());
  const CanonicalPack pack = TRY(read_canonical_pack(**file, {}));
  fmt::print("{}\n", pack.semantic_cid().to_text());
  for (const Bytes& part : parts_of(pack)) fmt::print("{}\n", to_hex(part));
  PackReader reader = TRY(PackReader::open(**file, {}));
  while (const auto frame = TRY(reader.next_frame())) {
    if (frame->attestation) print_signer(*frame->attestation, reader);
  }
  return {};
}

int run(const std::vector<std::string>& words) {
  Result<> done;
  if (words.size() == 3 && words[0] == "write") {
    done = write(std::strtoull(words[1].c_str(), nullptr, 10), words[2]);
  } else if (words.size() == 2 && words[0] == "read") {
    done = read(words[1]);
  } else {
    fmt::print(stderr, "usage: pack_exchange write SEED FILE | read FILE\n");
    return 2;
  }
  if (!done) fmt::print(stderr, "{}\n", done.error().message());
  return done ? 0 : 1;
}

}  // namespace
}  // namespace kelbrant::pack

int main(int count, char** words) { return kelbrant::pack::run({words + 1, words + count}); }
