#include "graph/apply/checks.h"

#include <utility>

#include "graph/records.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

using MakeError = Error (*)(std::string_view what);

Result<AclTag> acl_tag(ByteView bytes, MakeError error, std::string_view wrong_size,
                       std::string_view wrong_kind) {
  const auto tag = AclTag::from_bytes(bytes);
  if (!tag) return fail(error(tag.error().kind_byte ? wrong_kind : wrong_size));
  return *tag;
}

template <typename Record>
Result<Bytes> encode_checked(const Record& record, std::string_view too_large) {
  Bytes encoded = wire::encode(record);
  if (encoded.size() > kMaxRecordSize) return fail(invalid_batch(too_large));
  return encoded;
}

Result<uint16_t> stored_schema_id(uint32_t id) {
  if (!std::in_range<uint16_t>(id)) {
    return fail(malformed("stored label/etype id exceeds u16"));
  }
  return static_cast<uint16_t>(id);
}

// Whose record is stored under the key.
Result<Uuid16> element_at(ByteView key, uint32_t shard) {
  const auto uuid = keys::uuid_from_key(key);
  if (!uuid) return fail(malformed("graph record key length"));
  if (!key.starts_with(keys::shard_prefix(shard).view())) {
    return fail(malformed("graph record key shard mismatch"));
  }
  return *uuid;
}

}  // namespace

Result<> require(bool condition, std::string_view text) {
  if (!condition) return fail(invalid_batch(text));
  return {};
}

Result<Uuid16> checked_uuid(ByteView bytes) {
  const auto uuid = Uuid16::from_bytes(bytes);
  if (!uuid) return fail(invalid_batch("uuid is not 16 bytes"));
  return *uuid;
}

Result<uint16_t> checked_schema_id(uint32_t id) {
  if (!std::in_range<uint16_t>(id)) {
    return fail(invalid_batch("label/etype id exceeds u16"));
  }
  return static_cast<uint16_t>(id);
}

Result<AclTag> checked_acl_tag(ByteView bytes) {
  return acl_tag(bytes, invalid_batch, "ACL tag is not 9 bytes", "ACL tag discriminant");
}

Result<Bytes> encode_checked_node(const pb::NodeRecord& node) {
  return encode_checked(node, "node exceeds maximum encoded size");
}

Result<Bytes> encode_checked_edge(const pb::EdgeRecord& edge) {
  return encode_checked(edge, "edge exceeds maximum encoded size");
}

Result<Uuid16> stored_uuid(ByteView bytes) {
  const auto uuid = Uuid16::from_bytes(bytes);
  if (!uuid) return fail(malformed("stored uuid is not 16 bytes"));
  return *uuid;
}

Result<AclTag> stored_acl_tag(ByteView bytes) {
  return acl_tag(bytes, malformed, "stored ACL tag is not 9 bytes", "stored ACL tag discriminant");
}

Result<storage::EdgeEnds> stored_edge_ends(const pb::EdgeRecord& edge) {
  return storage::EdgeEnds{TRY(stored_uuid(edge.src)), TRY(stored_schema_id(edge.etype)),
                           TRY(stored_uuid(edge.dst))};
}

Result<pb::NodeRecord> decode_stored_node_at(ByteView key, ByteView value, uint32_t shard) {
  const Uuid16 uuid = TRY(element_at(key, shard));
  if (value.size() > kMaxRecordSize) {
    return fail(malformed("stored node exceeds maximum encoded size"));
  }
  auto record = TRY(wire::decode<pb::NodeRecord>(value));
  if (TRY(stored_uuid(record.uuid)) != uuid) return fail(malformed("g_node key/record mismatch"));
  TRY(stored_acl_tag(record.acl_tag));
  for (const uint32_t label : record.labels) TRY(stored_schema_id(label));
  return record;
}

Result<pb::EdgeRecord> decode_stored_edge_at(ByteView key, ByteView value, uint32_t shard) {
  const Uuid16 uuid = TRY(element_at(key, shard));
  if (value.size() > kMaxRecordSize) {
    return fail(malformed("stored edge exceeds maximum encoded size"));
  }
  auto record = TRY(wire::decode<pb::EdgeRecord>(value));
  if (TRY(stored_uuid(record.edge_uuid)) != uuid) {
    return fail(malformed("g_edge key/record mismatch"));
  }
  TRY(stored_edge_ends(record));
  TRY(stored_acl_tag(record.acl_tag));
  for (const Bytes& episode : record.episodes) TRY(stored_uuid(episode));
  return record;
}

Result<std::optional<pb::NodeRecord>> stored_node(const ShardView& at, const Uuid16& node) {
  const Key key = keys::node_key(at.shard, node);
  const auto row = TRY(at.find(Cf::kGNode, key));
  if (!row) return std::nullopt;
  return TRY(decode_stored_node_at(key, *row, at.shard));
}

Result<std::optional<pb::EdgeRecord>> stored_edge(const ShardView& at, const Uuid16& edge) {
  const Key key = keys::edge_key(at.shard, edge);
  const auto row = TRY(at.find(Cf::kGEdge, key));
  if (!row) return std::nullopt;
  return TRY(decode_stored_edge_at(key, *row, at.shard));
}

}  // namespace kelbrant::graph
