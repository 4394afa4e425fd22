#include "rivize/table/manifest.h"

#include <algorithm>
#include <cerrno>

#include <fmt/core.h>

#include "base/hash/hash.h"
#include "base/text/utf8.h"
#include "rivize/common/byte_reader.h"
#include "rivize/table/table_files.h"

namespace kelbrant::rivize {
namespace {

constexpr uint32_t kMagic = 0x564B4D46;
constexpr uint32_t kVersion = 1;
constexpr ByteView kUnifiedTag = "VESKWAL1\x01";
constexpr ByteView kFlushedTag = "VESKFLS1";
constexpr uint64_t kMaxFileSize = uint64_t{4} << 30;
// Each level is at least twice as large as the one above, so no database has as many.
constexpr uint64_t kMaxLevel = 255;

template <typename T>
using Optional = std::optional<T> SstMeta::*;

std::unexpected<Error> corrupt() {
  return fail(Error(Error::Kind::kCorruption, "manifest: corrupt or invalid"));
}

// Not `Corruption`, as a damaged database may be thrown away, and this one is sound.
Result<> check_version(uint32_t found) {
  if (found == kVersion) return {};
  return fail(Error(Error::Kind::kInvalidDb,
                    fmt::format("another version wrote it, with a MANIFEST of version {}. Go on "
                                "with that one: this one reads only version {}",
                                found, kVersion)));
}

void write(Bytes& out, const std::string& text) { append_sized(out, text); }
void write(Bytes& out, uint64_t number) { append_varint(out, number); }

void read(ByteReader& in, std::string& text) {
  text = in.sized();
  if (!is_utf8(text)) in.spoil();
}
void read(ByteReader& in, uint64_t& number) { number = in.varint(); }

void write(Bytes& out, const SstMeta& table) {
  for (const uint64_t number : {table.id, uint64_t{table.level}, table.entries, table.tombstones,
                                table.max_seq, table.klog_bytes, table.vlog_bytes}) {
    append_varint(out, number);
  }
  append_sized(out, table.smallest);
  append_sized(out, table.largest);
}

void read(ByteReader& in, SstMeta& table) {
  uint64_t level = 0;
  for (uint64_t* number : {&table.id, &level, &table.entries, &table.tombstones, &table.max_seq,
                           &table.klog_bytes, &table.vlog_bytes}) {
    *number = in.varint();
  }
  if (level > kMaxLevel) in.spoil();
  table.level = level;
  table.smallest = in.sized();
  table.largest = in.sized();
}

// Whatever follows a family's settings is passed over by those who do not know it.
Bytes settings_of(const CfManifest& family) {
  Bytes settings = family.config;
  if (family.flushed_seq) append_le(settings.append(kFlushedTag), *family.flushed_seq);
  return settings;
}

void read_settings(ByteView settings, CfManifest& family) {
  constexpr size_t kSectionSize = kFlushedTag.size() + sizeof(uint64_t);
  if (settings.size() >= kSectionSize) {
    ByteReader section(settings.substr(settings.size() - kSectionSize));
    if (section.take_tag(kFlushedTag)) {
      family.flushed_seq = section.fixed<uint64_t>();
      settings.remove_suffix(kSectionSize);
    }
  }
  family.config = settings;
}

void write(Bytes& out, const CfManifest& family) {
  write(out, family.name);
  append_sized(out, settings_of(family));
  append_varint(out, family.tables.size());
  for (const SstMeta& table : family.tables) write(out, table);
}

void read(ByteReader& in, CfManifest& family) {
  read(in, family.name);
  read_settings(in.sized(), family);
  for (uint64_t count = in.varint(); count > 0 && in.ok(); --count) {
    read(in, family.tables.emplace_back());
  }
}

// Returns whether any table has the field.
template <typename T>
bool write_section(Bytes& out, const std::vector<CfManifest>& families, Optional<T> field) {
  bool any = false;
  for (const CfManifest& family : families) {
    const auto count = std::ranges::count_if(
        family.tables, [&](const SstMeta& table) { return (table.*field).has_value(); });
    any |= count > 0;
    append_varint(out, count);
    for (size_t index = 0; index < family.tables.size(); ++index) {
      if (const std::optional<T>& value = family.tables[index].*field) {
        append_varint(out, index);
        write(out, *value);
      }
    }
  }
  return any;
}

template <typename T>
void read_section(ByteReader& in, std::vector<CfManifest>& families, Optional<T> field) {
  if (in.rest().empty()) return;
  for (CfManifest& family : families) {
    for (uint64_t count = in.varint(); count > 0 && in.ok(); --count) {
      const uint64_t index = in.varint();
      if (index >= family.tables.size()) return in.spoil();
      read(in, (family.tables[index].*field).emplace());
    }
  }
}

// Called if there is no MANIFEST. Tables or logs then mean that it has been lost, and opening the
// directory as a new database would overwrite or delete them.
Result<> check_holds_no_rows(FileSystem& file_system, const std::string& root,
                             const std::string& dir) {
  const auto refuse = [&](std::string_view what) {
    return fail(
        Error(Error::Kind::kInvalidDb, fmt::format("{} holds {} but no MANIFEST", root, what)));
  };
  const auto names = file_system.list(dir);
  if (!names && names.error().is_not_found()) return {};
  bool holds_logs = false;
  for (const std::string& name : TRY(names)) {
    const std::string path = dir + '/' + name;
    if (dir != root && table_id_of(name)) return refuse("tables");
    if (name.starts_with(kFamilyDirPrefix) && TRY(file_system.stat(path)).is_directory) {
      TRY(check_holds_no_rows(file_system, root, path));
    } else if (name.starts_with(dir == root ? "unified-wal-" : "wal-")) {
      holds_logs |= TRY(file_system.stat(path)).size != 0;
    }
  }
  if (holds_logs) return refuse("logs");
  return {};
}

}  // namespace

std::string_view wal_layout_name(WalLayout layout) {
  return layout == WalLayout::kUnified ? "Unified" : "PerColumnFamily";
}

bool Manifest::tells_what_is_flushed() const {
  return std::ranges::all_of(
      column_families, [](const CfManifest& family) { return family.flushed_seq.has_value(); });
}

Bytes Manifest::encode() const {
  Bytes out;
  append_le(out, kMagic);
  append_le(out, kVersion);
  append_le(out, next_file);
  append_le(out, last_seq);
  append_varint(out, column_families.size());
  for (const CfManifest& family : column_families) write(out, family);

  // Sections at the end are left out if they are empty.
  size_t end = out.size();
  if (write_section(out, column_families, &SstMeta::partition)) end = out.size();
  if (write_section(out, column_families, &SstMeta::tier)) end = out.size();
  if (write_section(out, column_families, &SstMeta::created_ns)) end = out.size();
  if (wal_layout == WalLayout::kUnified) end = out.append(kUnifiedTag).size();
  out.resize(end);

  append_le(out, crc32(out));
  return out;
}

Result<Manifest> Manifest::decode(ByteView bytes) {
  if (bytes.size() < sizeof(uint32_t)) return corrupt();
  const ByteView body = bytes.substr(0, bytes.size() - sizeof(uint32_t));
  if (load_le<uint32_t>(bytes.data() + body.size()) != crc32(body)) return corrupt();

  ByteReader in(body);
  if (in.fixed<uint32_t>() != kMagic) return corrupt();
  const auto version = in.fixed<uint32_t>();
  if (!in.ok()) return corrupt();
  TRY(check_version(version));
  Manifest manifest;
  manifest.next_file = in.fixed<uint64_t>();
  manifest.last_seq = in.fixed<uint64_t>();
  for (uint64_t count = in.varint(); count > 0 && in.ok(); --count) {
    read(in, manifest.column_families.emplace_back());
  }
  read_section(in, manifest.column_families, &SstMeta::partition);
  read_section(in, manifest.column_families, &SstMeta::tier);
  read_section(in, manifest.column_families, &SstMeta::created_ns);
  if (in.take_tag(kUnifiedTag)) manifest.wal_layout = WalLayout::kUnified;
  if (!in.ok() || !in.rest().empty()) return corrupt();
  return manifest;
}

Result<Manifest> Manifest::load(FileSystem& file_system, const std::string& dir) {
  const IoResult<Bytes> bytes = file_system.read_file(dir + "/MANIFEST", kMaxFileSize);
  if (bytes) return decode(*bytes);
  if (bytes.error().code() == EIO) {
    return fail(Error(Error::Kind::kCorruption, bytes.error().message()));
  }
  if (!bytes.error().is_not_found()) return fail(bytes.error());
  TRY(check_holds_no_rows(file_system, dir, dir));
  return Manifest{};
}

IoResult<> Manifest::save(FileSystem& file_system, const std::string& dir) const {
  return file_system.replace_file(dir + "/MANIFEST", dir + "/MANIFEST.tmp", encode());
}

}  // namespace kelbrant::rivize
