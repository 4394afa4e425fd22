#include "base/hash/blake3.h"

#include <vector>

#include <hwy/targets.h>

#include "base/files/file.h"
#include "base/random.h"
#include "base/testing/child_process.h"
#include "base/testing/test.h"
#include "base/text/hex.h"

namespace kelbrant {
namespace {

Bytes random_bytes(Random& random, size_t size) {
  Bytes bytes(size, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random.next());
  return bytes;
}

std::string hex_output(const Blake3& hasher, size_t size) {
  std::vector<uint8_t> output(size);
  hasher.finalize_into(output);
  return to_hex({reinterpret_cast<const char*>(output.data()), size});
}

TEST(Blake3, KnownDigests) {
  Bytes counting;
  for (int i = 0; i < 1025; ++i) counting.push_back(static_cast<char>(i % 251));
  EXPECT_EQ(to_hex(as_view(blake3(counting))),
            "d00278ae47eb27b34faecf67b4fe263f82d5412916c1ffd97c8cb7fb814b8444");
  EXPECT_EQ(to_hex(as_view(blake3({}))),
            "af1349b9f5f9a1a6a0404dea36dcc9499bcb25c9adc112b7cc9a93cae41f3262");
}

TEST(Blake3, AgreesWithB3sumOnEveryInstructionSet) {
  Random random(test_seed());
  const TempDir dir;
  std::vector<size_t> sizes = {0,    1,    64,       65,        1024,     1025,
                               2048, 3072, 16 << 10, 256 << 10, 768 << 10};
  for (int bits = 6; bits <= 20; ++bits) sizes.push_back(random.between(1 << bits, 2 << bits));

  for (const size_t size : sizes) {
    const Bytes input = random_bytes(random, size);
    const Blake3Key key = blake3(random_bytes(random, 8));
    const std::string context = to_hex(random_bytes(random, random.between(1, 2000)));
    const size_t length = random.between(32, 300);
    must(must(FileSystem::real().open(dir / "in", OpenMode::kReplace))->write_at(0, input));

    const auto check = [&](const std::string& option, ByteView standard_input, const Blake3& fresh,
                           FunctionRef<Blake3Digest()> one_shot) {
      const ProgramResult b3sum =
          run_program({"b3sum", "--raw", option, "--length", std::to_string(length), dir / "in"},
                      standard_input);
      ASSERT_EQ(b3sum.status, 0) << "b3sum is installed";
      for (const int64_t target : hwy::SupportedAndGeneratedTargets()) {
        SCOPED_TRACE(testing::Message()
                     << size << " bytes, " << option << ", " << hwy::TargetName(target));
        hwy::SetSupportedTargetsForTest(target);
        EXPECT_EQ(hex_output(Blake3(fresh).update(input), length), to_hex(b3sum.output));
        EXPECT_EQ(to_hex(as_view(one_shot())), to_hex(b3sum.output.substr(0, 32)));
      }
      hwy::SetSupportedTargetsForTest(0);
    };
    check("--num-threads=1", "", Blake3(), [&] { return blake3(input); });
    check("--keyed", as_view(key), Blake3::keyed(key), [&] { return blake3_keyed(key, input); });
    check("--derive-key=" + context, "", Blake3::derive_key(context),
          [&] { return blake3_derive_key(context, input); });
  }
}

TEST(Blake3, AnySplitOfTheInputGivesTheSameDigest) {
  Random random(test_seed());
  const Bytes input = random_bytes(random, 600'000);
  for (int run = 0; run < 20; ++run) {
    Blake3 hasher;
    for (size_t done = 0; done < input.size();) {
      const size_t unit = random.one_in(4) ? 1 : random.one_in(4) ? 64 : 1024;
      const size_t wanted = unit * random.below(2 << random.below(8));
      // Pieces end on chunk boundaries, where a finished subtree could be taken for the root.
      const ByteView piece = ByteView(input).substr(done, wanted - std::min(wanted, done % unit));
      done += piece.size();
      ASSERT_EQ(hasher.update(piece).finalize(), blake3(ByteView(input).substr(0, done))) << done;
    }
  }
}

}  // namespace
}  // namespace kelbrant
