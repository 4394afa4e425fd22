#include "graph/apply/checks.h"

#include <utility>

#include "graph/records.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

using MakeError = GraphError (*)(std::string_view what);

Result<AclTag> acl_tag(ByteView bytes, MakeError error, std::string_view wrong_size,
                       std::string_view wrong_kind) {
  const auto tag = AclTag::from_bytes(bytes);
  if (!tag) return fail(error(tag.error().kind_byte ? wrong_kind : wrong_size));
  return *tag;
}

template <typename Record>
Result<> check_size(const Record& record, std::string_view too_large) {
  if (wire::encoded_size(record) > kMaxRecordSize) {
    return fail(GraphError::invalid_batch(too_large));
  }
  return {};
}

}  // namespace

Result<> require(bool condition, std::string_view text) {
  if (!condition) return fail(GraphError::invalid_batch(text));
  return {};
}

Result<Uuid16> checked_uuid(ByteView bytes) {
  const auto uuid = Uuid16::from_bytes(bytes);
  if (!uuid) return fail(GraphError::invalid_batch("uuid is not 16 bytes"));
  return *uuid;
}

Result<uint16_t> checked_schema_id(uint32_t id) {
  if (!std::in_range<uint16_t>(id)) {
    return fail(GraphError::invalid_batch("label/etype id exceeds u16"));
  }
  return static_cast<uint16_t>(id);
}

Result<AclTag> checked_acl_tag(ByteView bytes) {
  return acl_tag(bytes, GraphError::invalid_batch, "ACL tag is not 9 bytes",
                 "ACL tag discriminant");
}

Result<> check_encoded_size(const pb::NodeRecord& node) {
  return check_size(node, "node exceeds maximum encoded size");
}

Result<> check_encoded_size(const pb::EdgeRecord& edge) {
  return check_size(edge, "edge exceeds maximum encoded size");
}

Result<Bytes> encode_checked_node(const pb::NodeRecord& node) {
  TRY(check_encoded_size(node));
  return wire::encode(node);
}

Result<Bytes> encode_checked_edge(const pb::EdgeRecord& edge) {
  TRY(check_encoded_size(edge));
  return wire::encode(edge);
}

Result<Uuid16> stored_uuid(ByteView bytes) {
  const auto uuid = Uuid16::from_bytes(bytes);
  if (!uuid) return fail(GraphError::malformed("stored uuid is not 16 bytes"));
  return *uuid;
}

Result<uint16_t> stored_schema_id(uint32_t id) {
  if (!std::in_range<uint16_t>(id)) {
    return fail(GraphError::malformed("stored label/etype id exceeds u16"));
  }
  return static_cast<uint16_t>(id);
}

Result<AclTag> stored_acl_tag(ByteView bytes) {
  return acl_tag(bytes, GraphError::malformed, "stored ACL tag is not 9 bytes",
                 "stored ACL tag discriminant");
}

Result<storage::EdgeEnds> stored_edge_ends(const pb::EdgeRecord& edge) {
  return storage::EdgeEnds{TRY(stored_uuid(edge.src)), TRY(stored_schema_id(edge.etype)),
                           TRY(stored_uuid(edge.dst))};
}

}  // namespace kelbrant::graph
