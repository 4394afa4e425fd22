#include "rivize/table/manifest.h"

#include <cerrno>

#include <fmt/core.h>

#include "base/hash/hash.h"
#include "base/text/utf8.h"
#include "rivize/common/byte_reader.h"
#include "rivize/table/table_files.h"

namespace kelbrant::rivize {
namespace {

constexpr uint32_t kMagic = 0x564B4D46;
constexpr uint64_t kMaxFileSize = uint64_t{4} << 30;
// Each level is at least twice as large as the one above, so no database has as many.
constexpr uint64_t kMaxLevel = 255;

std::unexpected<Error> corrupt() {
  return fail(Error(Error::Kind::kCorruption, "manifest: corrupt or invalid"));
}

// The magic, the format and the checksum at the end stay where they are in all formats.
Result<> check_format(uint32_t found) {
  if (found == kStoreFormat) return {};
  return fail(Error(
      Error::Kind::kInvalidDb,
      fmt::format("{} version wrote it, in format {}. Go on with that one: this one reads only "
                  "format {}",
                  found < kStoreFormat ? "an earlier" : "a later", found, kStoreFormat)));
}

void write(Bytes& out, const std::string& text) { append_sized(out, text); }
void write(Bytes& out, uint64_t number) { append_varint(out, number); }

void read(ByteReader& in, std::string& text) {
  text = in.sized();
  if (!is_utf8(text)) in.spoil();
}
void read(ByteReader& in, uint64_t& number) { number = in.varint(); }

template <typename T>
void write(Bytes& out, const std::optional<T>& field) {
  append_le<uint8_t>(out, field.has_value());
  if (field) write(out, *field);
}

template <typename T>
void read(ByteReader& in, std::optional<T>& field) {
  if (in.fixed<uint8_t>() != 0) read(in, field.emplace());
}

void write(Bytes& out, const SstMeta& table) {
  for (const uint64_t number : {table.id, uint64_t{table.level}, table.entries, table.tombstones,
                                table.max_seq, table.klog_bytes, table.vlog_bytes}) {
    append_varint(out, number);
  }
  append_sized(out, table.smallest);
  append_sized(out, table.largest);
  write(out, table.partition);
  write(out, table.tier);
  write(out, table.created_ns);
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
  read(in, table.partition);
  read(in, table.tier);
  read(in, table.created_ns);
}

void write(Bytes& out, const CfManifest& family) {
  write(out, family.name);
  append_sized(out, family.config);
  append_varint(out, family.tables.size());
  for (const SstMeta& table : family.tables) write(out, table);
}

void read(ByteReader& in, CfManifest& family) {
  read(in, family.name);
  family.config = in.sized();
  for (uint64_t count = in.varint(); count > 0 && in.ok(); --count) {
    read(in, family.tables.emplace_back());
  }
}

// Called if there is no MANIFEST. Tables or logs then mean that it has been lost, and opening the
// directory as a new database would overwrite or delete them.
Result<> check_holds_no_rows(FileSystem& file_system, const std::string& dir) {
  const auto refuse = [&](std::string_view what) {
    return fail(
        Error(Error::Kind::kCorruption, fmt::format("{} holds {} but no MANIFEST", dir, what)));
  };
  const auto names = file_system.list(dir);
  if (!names && names.error().is_not_found()) return {};
  for (const std::string& name : TRY(names)) {
    const std::string path = dir + '/' + name;
    if (name.starts_with(kFamilyDirPrefix)) {
      for (const std::string& file : TRY(file_system.list(path))) {
        if (table_id_of(file)) return refuse("tables");
      }
    } else if (name.starts_with("unified-wal-") && TRY(file_system.stat(path)).size != 0) {
      return refuse("logs");
    }
  }
  return {};
}

}  // namespace

Bytes Manifest::encode() const {
  Bytes out;
  append_le(out, kMagic);
  append_le(out, kStoreFormat);
  append_le(out, next_file);
  append_le(out, last_seq);
  append_varint(out, column_families.size());
  for (const CfManifest& family : column_families) write(out, family);
  append_le(out, crc32(out));
  return out;
}

Result<Manifest> Manifest::decode(ByteView bytes) {
  if (bytes.size() < sizeof(uint32_t)) return corrupt();
  const ByteView body = bytes.substr(0, bytes.size() - sizeof(uint32_t));
  if (load_le<uint32_t>(bytes.data() + body.size()) != crc32(body)) return corrupt();

  ByteReader in(body);
  if (in.fixed<uint32_t>() != kMagic) return corrupt();
  const auto format = in.fixed<uint32_t>();
  if (!in.ok()) return corrupt();
  TRY(check_format(format));
  Manifest manifest;
  manifest.next_file = in.fixed<uint64_t>();
  manifest.last_seq = in.fixed<uint64_t>();
  for (uint64_t count = in.varint(); count > 0 && in.ok(); --count) {
    read(in, manifest.column_families.emplace_back());
  }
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
  TRY(check_holds_no_rows(file_system, dir));
  return Manifest{};
}

IoResult<> Manifest::save(FileSystem& file_system, const std::string& dir) const {
  return file_system.replace_file(dir + "/MANIFEST", dir + "/MANIFEST.tmp", encode());
}

}  // namespace kelbrant::rivize
