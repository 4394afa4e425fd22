#include "rivize/config.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <span>

#include <fmt/core.h>

#include "base/text/text.h"
#include "base/text/utf8.h"
#include "rivize/common/byte_reader.h"
#include "rivize/table/compression.h"

namespace kelbrant::rivize {
namespace {

using std::chrono::microseconds;

// A list has a one-byte count; longer ones go on in the overflow section.
constexpr size_t kMaxMainEntries = 255;
constexpr ByteView kOverflowTag = "VESKOVF1";
constexpr ByteView kFunctionTag = "VESKPFN1";

std::unexpected<Error> invalid(std::string text) {
  return fail(Error(Error::Kind::kInvalidArgs, std::move(text)));
}

template <typename Rule>
Result<> check_distinct(const std::vector<Rule>& rules, std::string Rule::* target,
                        std::string_view kind, std::string_view targets) {
  for (auto first = rules.begin(); first != rules.end(); ++first) {
    const auto second = std::ranges::find(first + 1, rules.end(), first->prefix, &Rule::prefix);
    if (second == rules.end()) continue;
    return invalid(fmt::format("duplicate {} prefix {} ({} {} and {})", kind,
                               quoted_text(first->prefix), targets, quoted_text((*first).*target),
                               quoted_text((*second).*target)));
  }
  return {};
}

Result<> check_known(Compression compression) {
  if (is_known(compression)) return {};
  return invalid(fmt::format("unknown compression {}", static_cast<int>(compression)));
}

// With other bytes, the MANIFEST would give back another name, or could not be read.
Result<> check_text(std::string_view name, std::string_view kind) {
  if (is_utf8(name)) return {};
  return invalid(fmt::format("{} name is not UTF-8", kind));
}

// Each type of field has a `write`, and a `read` that leaves the field alone unless it is complete.

template <std::unsigned_integral T>
void write(Bytes& out, T value) {
  append_le(out, value);
}

template <std::unsigned_integral T>
void read(ByteReader& in, T& field) {
  const T value = in.fixed<T>();
  if (in.ok()) field = value;
}

void write(Bytes& out, bool value) { write<uint8_t>(out, value); }

void read(ByteReader& in, bool& field) {
  uint8_t byte = field;
  read(in, byte);
  field = byte != 0;
}

void write(Bytes& out, double value) { write(out, std::bit_cast<uint64_t>(value)); }

void read(ByteReader& in, double& field) {
  auto bits = std::bit_cast<uint64_t>(field);
  read(in, bits);
  field = std::bit_cast<double>(bits);
}

void write(Bytes& out, microseconds value) {
  write<uint64_t>(out, std::max<int64_t>(value.count(), 0));
}

void read(ByteReader& in, microseconds& field) {
  uint64_t count = field.count();
  read(in, count);
  field = microseconds(std::min<uint64_t>(count, std::numeric_limits<int64_t>::max()));
}

void read_text(ByteReader& in, std::string& field) {
  const ByteView bytes = in.sized();
  if (in.ok()) field = utf8_lossy(bytes);
}

template <typename Enum>
  requires std::is_enum_v<Enum>
void write(Bytes& out, Enum code) {
  write(out, static_cast<uint8_t>(code));
}

// An unknown code leaves the field alone.
template <typename Enum>
void read_code(ByteReader& in, Enum& field, Enum last) {
  const auto code = static_cast<Enum>(in.fixed<uint8_t>());
  if (in.ok() && code <= last) field = code;
}

// Within a list, an unknown code ends the decoding.
void read(ByteReader& in, Compression& entry) {
  entry = static_cast<Compression>(in.fixed<uint8_t>());
  if (!is_known(entry)) in.spoil();
}

void write(Bytes& out, const CompressionRule& rule) {
  append_sized(out, rule.prefix);
  write(out, rule.compression);
}

void read(ByteReader& in, CompressionRule& rule) {
  rule.prefix = in.sized();
  read(in, rule.compression);
}

void write(Bytes& out, const PartitionRule& rule) {
  append_sized(out, rule.prefix);
  append_sized(out, rule.name);
}

void read(ByteReader& in, PartitionRule& rule) {
  rule.prefix = in.sized();
  read_text(in, rule.name);
}

void write(Bytes& out, const TierRule& rule) {
  append_sized(out, rule.prefix);
  append_sized(out, rule.tier);
  write(out, rule.min_age);
}

void read(ByteReader& in, TierRule& rule) {
  rule.prefix = in.sized();
  read_text(in, rule.tier);
  read(in, rule.min_age);
}

template <typename T>
void write_list(Bytes& out, Bytes& overflow, const std::vector<T>& list) {
  const size_t main_count = std::min(list.size(), kMaxMainEntries);
  write<uint8_t>(out, main_count);
  append_varint(overflow, list.size() - main_count);
  for (size_t i = 0; i < list.size(); ++i) write(i < main_count ? out : overflow, list[i]);
}

template <typename T>
void read_entries(ByteReader& in, uint64_t count, std::vector<T>& list) {
  for (; count > 0; --count) {
    T entry{};
    read(in, entry);
    if (!in.ok()) return;
    list.push_back(std::move(entry));
  }
}

template <typename T>
void read_list(ByteReader& in, std::vector<T>& field) {
  std::vector<T> list;
  read_entries(in, in.fixed<uint8_t>(), list);
  if (in.ok()) field = std::move(list);
}

std::optional<std::string> function_name(const PartitionScheme& scheme) {
  if (const auto* name = std::get_if<std::string>(&scheme)) return *name;
  const auto* function = std::get_if<std::shared_ptr<const PartitionFn>>(&scheme);
  return function && *function ? (*function)->name() : std::nullopt;
}

}  // namespace

std::string_view sync_mode_name(SyncMode mode) {
  switch (mode) {
    case SyncMode::kNone:
      return "None";
    case SyncMode::kFull:
      return "Full";
    case SyncMode::kInterval:
      return "Interval";
  }
  fatal("a sync mode is one of the three");
}

Result<> ColumnFamilyConfig::validate() const {
  TRY(check_distinct(partition_rules, &PartitionRule::name, "partition", "rules"));
  TRY(check_distinct(tier_rules, &TierRule::tier, "tier", "tiers"));
  TRY(check_known(compression));
  for (const Compression level : compression_per_level) TRY(check_known(level));
  for (const CompressionRule& rule : compression_rules) TRY(check_known(rule.compression));
  for (const PartitionRule& rule : partition_rules) TRY(check_text(rule.name, "partition"));
  for (const TierRule& rule : tier_rules) TRY(check_text(rule.tier, "tier"));
  return check_text(function_name(partition_scheme).value_or(""), "partition scheme");
}

Bytes ColumnFamilyConfig::encode() const {
  Bytes out;
  Bytes overflow;
  append_sized(out, comparator);
  write(out, compression);
  write(out, write_buffer_size);
  write(out, level_fanout);
  write(out, vlog_threshold);
  write(out, bloom_enabled);
  write(out, bloom_fp_rate);
  write(out, l0_compaction_trigger);
  write(out, max_immutable_memtables);
  write(out, btree_index);
  write(out, sync_mode);
  write(out, sync_interval);
  write_list(out, overflow, compression_per_level);
  write(out, compaction_style);
  write(out, fifo_max_bytes);
  write(out, fifo_ttl);
  write_list(out, overflow, compression_rules);
  write_list(out, overflow, partition_rules);
  write_list(out, overflow, tier_rules);
  if (std::max({compression_per_level.size(), compression_rules.size(), partition_rules.size(),
                tier_rules.size()}) > kMaxMainEntries) {
    out.append(kOverflowTag).append(overflow);
  }
  if (const auto name = function_name(partition_scheme)) {
    append_sized(out.append(kFunctionTag), *name);
  }
  return out;
}

ColumnFamilyConfig ColumnFamilyConfig::decode(ByteView bytes) {
  ColumnFamilyConfig config;
  ByteReader in(bytes);
  read_text(in, config.comparator);
  read_code(in, config.compression, Compression::kDeflate);
  read(in, config.write_buffer_size);
  read(in, config.level_fanout);
  read(in, config.vlog_threshold);
  read(in, config.bloom_enabled);
  read(in, config.bloom_fp_rate);
  read(in, config.l0_compaction_trigger);
  read(in, config.max_immutable_memtables);
  read(in, config.btree_index);
  read_code(in, config.sync_mode, SyncMode::kInterval);
  read(in, config.sync_interval);
  read_list(in, config.compression_per_level);
  read_code(in, config.compaction_style, CompactionStyle::kFifo);
  read(in, config.fifo_max_bytes);
  read(in, config.fifo_ttl);
  read_list(in, config.compression_rules);
  read_list(in, config.partition_rules);
  read_list(in, config.tier_rules);
  if (in.take_tag(kOverflowTag)) {
    read_entries(in, in.varint(), config.compression_per_level);
    read_entries(in, in.varint(), config.compression_rules);
    read_entries(in, in.varint(), config.partition_rules);
    read_entries(in, in.varint(), config.tier_rules);
  }
  if (in.take_tag(kFunctionTag)) {
    const ByteView name = in.sized();
    if (in.ok()) config.partition_scheme = utf8_lossy(name);
  }
  return config;
}

}  // namespace kelbrant::rivize
