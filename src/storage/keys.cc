#include "storage/keys.h"

#include <concepts>
#include <cstring>

namespace kelbrant::storage::keys {
namespace {

// A byte that must have this value.
template <typename Tag>
struct Exactly {
  Tag tag;
};

// Each `take` removes one field from the front, and is false if it is not there or out of range.

bool take_raw(ByteView& rest, void* to, size_t size) {
  if (rest.size() < size) return false;
  std::memcpy(to, rest.data(), size);
  rest.remove_prefix(size);
  return true;
}

template <std::unsigned_integral T>
bool take(ByteView& rest, T& number) {
  if (!take_raw(rest, &number, sizeof number)) return false;
  number = load_be<T>(&number);
  return true;
}

template <typename Enum>
bool take_between(ByteView& rest, Enum& value, Enum lowest, Enum highest) {
  return take_raw(rest, &value, 1) && lowest <= value && value <= highest;
}

template <typename Tag>
bool take(ByteView& rest, Exactly<Tag> expected) {
  Tag tag{};
  return take_between(rest, tag, expected.tag, expected.tag);
}

bool take(ByteView& rest, ElementKind& kind) {
  return take_between(rest, kind, ElementKind::kNode, ElementKind::kEdge);
}

bool take(ByteView& rest, Role& role) {
  return take_between(rest, role, Role::kSource, Role::kTarget);
}

bool take(ByteView& rest, RoleSet& roles) {
  return take_between(rest, roles, RoleSet::kSource, RoleSet::kBoth);
}

bool take(ByteView& rest, EdgeState& state) {
  return take_between(rest, state, EdgeState::kActive, EdgeState::kTombstoned);
}

bool take(ByteView& rest, Uuid16& uuid) { return take_raw(rest, uuid.bytes.data(), Uuid16::kSize); }

bool take(ByteView& rest, Blake3Digest& digest) {
  return take_raw(rest, digest.data(), digest.size());
}

bool take(ByteView& rest, EdgeEnds& ends) {
  return take(rest, ends.src) && take(rest, ends.etype) && take(rest, ends.dst);
}

// The reverse of `Key::of`: fills the fields, and answers `result` if they are all the bytes hold.
template <typename T, typename... Fields>
std::optional<T> parse(ByteView bytes, const T& result, Fields&&... fields) {
  if ((take(bytes, fields) && ...) && bytes.empty()) return result;
  return std::nullopt;
}

}  // namespace

std::optional<Uuid16> uuid_from_key(ByteView key) {
  Uuid16 uuid;
  return parse(key, uuid, uint32_t{}, uuid);
}

std::optional<std::pair<Uuid16, Uuid16>> pair_from_key(ByteView key) {
  std::pair<Uuid16, Uuid16> pair;
  return parse(key, pair, uint32_t{}, pair.first, pair.second);
}

std::optional<Adjacency> parse_out_key(ByteView key) {
  Adjacency row{};
  return parse(key, row, row.shard, row.node, row.etype, row.other, row.edge);
}

std::optional<Uuid16> docid_uuid_from_key(ByteView key) {
  Uuid16 element;
  return parse(key, element, uint32_t{}, Exactly{tag::Docid::kForward}, element);
}

std::optional<PendingEpisode> enrich_pending_parts(ByteView key) {
  PendingEpisode row{};
  return parse(key, row, uint32_t{}, uint64_t{}, Uuid16{}, row.seq, row.episode);
}

std::optional<uint64_t> session_seq_from_key(ByteView key) {
  uint64_t seq = 0;
  return parse(key, seq, uint32_t{}, Uuid16{}, seq);
}

std::optional<Uuid16> ord_tree_child_from_key(ByteView key) {
  Uuid16 child;
  return parse(key, child, uint32_t{}, Uuid16{}, child);
}

Key edge_incidence_value(const EdgeIncidence& manifest) {
  return Key::of(manifest.roles, manifest.ends.src, manifest.ends.etype, manifest.ends.dst);
}

std::optional<EdgeIncidence> parse_edge_incidence_value(ByteView value) {
  EdgeIncidence manifest{};
  return parse(value, manifest, manifest.roles, manifest.ends);
}

std::optional<EndpointIncidence> parse_endpoint_incidence_key(ByteView key) {
  EndpointIncidence row{};
  return parse(key, row, row.shard, Exactly{tag::Incidence::kEndpoint}, row.node, row.role,
               row.edge);
}

std::optional<EndpointIncidence> parse_edge_endpoint_incidence_key(ByteView key) {
  EndpointIncidence row{};
  return parse(key, row, row.shard, Exactly{tag::Incidence::kWitness}, row.edge, row.role,
               row.node);
}

std::optional<DerivedIncidence> parse_derived_incidence_key(ByteView key) {
  DerivedIncidence row{};
  return parse(key, row, row.shard, Exactly{tag::Incidence::kDerived}, row.edge, row.role,
               row.ends);
}

Key endpoint_incidence_summary_value(const EndpointSummary& summary) {
  return Key::of(summary.count, as_view(summary.xor_digest), as_view(summary.sum_digest));
}

std::optional<EndpointSummary> parse_endpoint_incidence_summary_value(ByteView value) {
  EndpointSummary summary;
  return parse(value, summary, summary.count, summary.xor_digest, summary.sum_digest);
}

std::optional<EdgeHistoryKey> parse_edge_history_key(ByteView key) {
  EdgeHistoryKey row{};
  return parse(key, row, row.shard, Exactly{tag::Incidence::kHistory}, row.edge);
}

Key edge_history_value(const EdgeHistory& history) {
  return Key::of(history.state, history.roles, history.ends.src, history.ends.etype,
                 history.ends.dst);
}

std::optional<EdgeHistory> parse_edge_history_value(ByteView value) {
  EdgeHistory history{};
  return parse(value, history, history.state, history.roles, history.ends);
}

std::array<Key, 5> active_edge_incidence_prefixes(uint32_t shard) {
  using enum tag::Incidence;
  return {Key::of(shard, kManifest), Key::of(shard, kEndpoint), Key::of(shard, kDerived),
          Key::of(shard, kSummary), Key::of(shard, kWitness)};
}

std::optional<PackRecordKey> parse_pack_record_key(ByteView key) {
  PackRecordKey row{};
  return parse(key, row, row.shard, Exactly{tag::Pack::kRecord}, row.scope, row.kind, row.element);
}

std::optional<PackArtifactChunkKey> parse_pack_artifact_chunk_key(ByteView key) {
  PackArtifactChunkKey row{};
  return parse(key, row, row.shard, Exactly{tag::Pack::kArtifactChunk}, row.scope, row.ordinal);
}

}  // namespace kelbrant::storage::keys
