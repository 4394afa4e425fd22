// pack_bench DIR [WORKLOAD...]
//
// The costs of writing, verifying and comparing packs, also of malicious ones. A line ends with the
// limit that must hold, or is wanted (`aim`).

#include <algorithm>
#include <string>
#include <utility>

#include <fmt/core.h>
#include <malloc.h>

#include "pack/format/diff/diff.h"
#include "pack/format/reader.h"
#include "pack/format/stream_checks.h"
#include "pack/format/testing/packs.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using namespace pack;

constexpr double kMega = 1e6;

// About 300 bytes.
pb::PackNode node(uint64_t number) {
  return {.local_id = id_of(number),
          .labels = {"Entity", "Person"},
          .name = fmt::format("Person {}", number),
          .summary = fmt::format("{:x} met {:x} in London and moved to {:x}; {:0160}", number * 77,
                                 number * 1021, number * 65537, number * 123456789),
          .properties = {{"city", pb::PackValue::string_value("London")}},
          .created_at_us = 1'750'000'000'000'000};
}

CanonicalPack nodes(uint64_t count) {
  PackContent content;
  for (uint64_t i = 0; i < count; ++i) must(content.add(node(i)));
  return must(CanonicalPack::normalize(plain_manifest(), std::move(content), {}));
}

struct Reading {
  double seconds = 0;
  uint64_t payload = 0;
  uint64_t peak = 0;
};

Reading read(const File& file) {
  Reading reading;
  reading.peak = peak_growth([&] {
    reading.seconds = seconds_of([&] {
      PackReader reader = must(PackReader::open(file, {}));
      while (const auto frame = must(reader.next_frame())) {
        reading.payload += frame->payload.size();
        for (const PackItem& item : frame->items) must(validate_stream_record(item));
      }
      must(std::move(reader).finish());
    });
  });
  return reading;
}

void read_1m(const std::string& dir) {
  const auto read_nodes = [&](uint64_t count) {
    const std::string path = fmt::format("{}/{}", dir, count);
    const auto file = must(PackWriter(FileSystem::real(), {}).write_pack(path, nodes(count)));
    Reading best = read(*file);
    for (int round = 0; round < 2; ++round) {
      best.seconds = std::min(best.seconds, read(*file).seconds);
    }
    return best;
  };
  const Reading few = read_nodes(10'000), many = read_nodes(1'000'000);
  fmt::print(
      "{:.0f} MB/s (aim 200); {:.2f} times the cost per record of 10,000 (must 3); "
      "{:.1f} MiB more memory (must 64)\n",
      many.payload / many.seconds / kMega, many.seconds / few.seconds / 100,
      (static_cast<double>(many.peak) - static_cast<double>(few.peak)) / (1 << 20));
}

void write_1m(const std::string& dir) {
  uint64_t payload = 0;
  const double time = seconds_of([&] {
    const CanonicalPack pack = nodes(1'000'000);
    payload = pack.core().total_uncompressed_bytes;
    must(PackWriter(FileSystem::real(), {}).write_pack(dir + "/pack", pack));
  });
  fmt::print("{:.0f} MB/s (aim 100)\n", payload / time / kMega);
}

// A node of just under 8 MiB with a list of booleans.
pb::PackNode booleans(uint64_t number) {
  pb::PackValueList list;
  list.items.assign((8 << 20) / 4 - 32, pb::PackValue::bool_value(true));
  return {.local_id = id_of(number),
          .properties = {{"list", pb::PackValue::list_value(std::move(list))}}};
}

void hostile(const std::string& dir) {
  Bytes citations;
  for (int i = 0; i < 1'000'000; ++i) citations.append("\x0a\0", 2);
  citations += "\xf8\x07\x01";
  const Bytes empty = file_of_payload(citations, 1'000'000, pb::PackFrameKind::kCitations);
  const uint64_t of_empty = peak_growth([&] {
    const BytesFile file(empty);
    PackReader reader = must(PackReader::open(file, {}));
    must(reader.next_frame());
  });

  PackContent content;
  for (int i = 0; i < 32; ++i) must(content.add(booleans(i)));
  std::unique_ptr<File> file;
  uint64_t payload = 0;
  {
    const auto pack = must(CanonicalPack::normalize(plain_manifest(), std::move(content), {}));
    payload = pack.core().total_uncompressed_bytes;
    file = must(PackWriter(FileSystem::real(), {}).write_pack(dir + "/pack", pack));
  }
  const uint64_t streamed = read(*file).peak;
  std::optional<CanonicalPack> loaded;
  malloc_trim(0);
  const uint64_t before = memory("VmRSS:");
  const uint64_t of_loaded = peak_growth([&] { loaded = must(read_canonical_pack(*file, {})); });
  malloc_trim(0);
  const uint64_t kept = memory("VmRSS:") - before;
  const uint64_t peak = std::max({of_empty, streamed, of_loaded});
  fmt::print("peak {} MiB (must 1024); a loaded pack takes {:.2f} times its payload (must 2)\n",
             peak >> 20, static_cast<double>(kept) / payload);
}

void diff_lines(const std::string&) {
  const auto cost = [](size_t size, size_t changed) {
    const auto pack = [&](char last) {
      std::string text;
      for (size_t i = 0; i < size / 2; ++i)
        text += i + changed < size / 2 ? "a\n" : std::string{last, '\n'};
      Sample sample{.nodes = {{.local_id = id_of(1), .summary = std::move(text)}}};
      return must(sample.pack());
    };
    const CanonicalPack base = pack('b'), target = pack('c');
    return least_seconds(10, [&] { diff(base, target, {100, 1000, 16'000}); });
  };
  const double whole = cost(1 << 20, 10'000), tenth = cost((1 << 20) / 10, 1000);
  fmt::print("{:.1f} ms, {:.1f} times a tenth of it (must 30)\n", whole * 1000, whole / tenth);
}

const Workloads kWorkloads = {
    {"read-1m", read_1m}, {"write-1m", write_1m}, {"hostile", hostile}, {"diff-lines", diff_lines}};

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  return run_workloads("pack_bench", kWorkloads, argc, argv);
}
