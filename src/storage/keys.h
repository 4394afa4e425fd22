// The key of every row of a shard store, and the parsers that take keys apart again. Writers and
// readers all come here, so that they agree byte for byte; docs/store.md shows the layouts.
//
// Every key begins with its shard, and none is long: what callers have written stands there as a
// `KeyText`. A parser checks the length and every tag, kind and role byte, but not the shard, and
// answers nothing for a key of another shape.

#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/hash/blake3.h"
#include "base/hash/hash.h"
#include "storage/ids.h"
#include "storage/key.h"

namespace kelbrant::storage {

enum class ElementKind : uint8_t { kNode = 0, kEdge = 1 };

// The rows of `s_meta`.
enum class MetaTag : uint8_t {
  kAppliedIndex = 0x00,
  kInstalling = 0x02,  // present while a snapshot is being installed
  kOutboxSeq = 0x03,
  kSchemaMap = 0x04,
  kAppliedLogId = 0x05,
  kMembership = 0x06,
  kDrainWatermark = 0x07,
  kNextDocid = 0x08,
  // These three are followed by more, and have builders of their own.
  kVectorDimension = 0x20,
  kPackScopeCounts = 0x21,
  kPackCleanupReceipt = 0x22,
};

// The rows of one vector kind in `v_hnsw`.
enum class HnswTag : uint8_t { kHeader = 0, kIdMap = 1, kVector = 2, kNeighbors = 3 };

// Which end of an edge a row is about.
enum class Role : uint8_t { kSource = 0, kTarget = 1 };
inline constexpr Role kRoles[] = {Role::kSource, Role::kTarget};

// The ends of an edge whose rows a shard holds.
enum class RoleSet : uint8_t { kSource = 1, kTarget = 2, kBoth = 3 };

constexpr bool holds(RoleSet roles, Role role) {
  return (std::to_underlying(roles) >> std::to_underlying(role)) & 1;
}

// What an edge connects.
struct EdgeEnds {
  Uuid16 src;
  uint16_t etype = 0;
  Uuid16 dst;

  const Uuid16& endpoint(Role role) const { return role == Role::kSource ? src : dst; }
  bool operator==(const EdgeEnds&) const = default;
};

enum class EdgeState : uint8_t { kActive = 1, kTombstoned = 2 };

}  // namespace kelbrant::storage

namespace kelbrant::storage::keys {

// The byte after the shard, in the families that hold several kinds of row.
namespace tag {
enum class Stat : uint8_t { kDocLength = 0, kDocFrequency = 1, kCorpus = 2 };
enum class Docid : uint8_t { kForward = 0, kReverse = 1 };
enum class Incidence : uint8_t {
  kManifest = 0,
  kEndpoint = 1,
  kDerived = 2,
  kSummary = 3,
  kWitness = 4,
  kHistory = 5,
};
enum class Pack : uint8_t { kRecord = 0, kForkMarker = 1, kArtifactChunk = 2 };
inline constexpr uint8_t kRevocation = 0x08;
inline constexpr uint8_t kDreamCoeffs = 0xff;
}  // namespace tag

// In s_meta, and of no shard: which format the rows of the store have.
inline Key format_key() { return Key::of(std::numeric_limits<uint32_t>::max()); }

// Three shapes serve many families. Each has its own names for them below.

inline constexpr size_t kShardSize = 4;

// All of a shard's rows, in any family.
inline Key shard_prefix(uint32_t shard) { return Key::of(shard); }

inline Key uuid_key(uint32_t shard, const Uuid16& uuid) { return Key::of(shard, uuid); }
std::optional<Uuid16> uuid_from_key(ByteView key);

inline Key pair_key(uint32_t shard, const Uuid16& first, const Uuid16& second) {
  return Key::of(shard, first, second);
}
std::optional<std::pair<Uuid16, Uuid16>> pair_from_key(ByteView key);

// The element that ends the key of a label, range, vector, posting or statistics row.
inline std::optional<Uuid16> trailing_uuid(ByteView key) {
  if (key.size() < Uuid16::kSize) return std::nullopt;
  return Uuid16::load(&key[key.size() - Uuid16::kSize]);
}

// g_node, g_edge

inline constexpr auto& node_key = uuid_key;
inline constexpr auto& node_prefix = shard_prefix;
inline constexpr auto& edge_key = uuid_key;

// g_out, g_in

// Lists the edge with its source, in g_out, or with its target, in g_in.
inline Key adjacency_key(uint32_t shard, Role role, const EdgeEnds& ends, const Uuid16& edge) {
  const Role other = role == Role::kSource ? Role::kTarget : Role::kSource;
  return Key::of(shard, ends.endpoint(role), ends.etype, ends.endpoint(other), edge);
}

inline constexpr auto& out_prefix = uuid_key;
inline Key out_prefix_etype(uint32_t shard, const Uuid16& node, uint16_t etype) {
  return Key::of(shard, node, etype);
}

struct Adjacency {
  uint32_t shard;
  Uuid16 node;  // the source in g_out, the target in g_in
  uint16_t etype;
  Uuid16 other;
  Uuid16 edge;

  bool operator==(const Adjacency&) const = default;
};
std::optional<Adjacency> parse_out_key(ByteView key);

// x_label, x_group, x_range

inline Key label_prefix(uint32_t shard, uint16_t label) { return Key::of(shard, label); }
inline Key label_key(uint32_t shard, uint16_t label, const Uuid16& node) {
  return Key::of(shard, label, node);
}

// Lists the elements of a group: all of them under `kAnyLabel`, and nodes under their labels, too.
// `kDeletedEdge` lists edges that have been deleted; some may be back, in this group or another.
inline constexpr uint16_t kAnyLabel = 0;
inline constexpr uint16_t kDeletedEdge = 1;
inline Key group_prefix(uint32_t shard, const GroupDigest& group, ElementKind kind,
                        uint16_t label = kAnyLabel) {
  return Key::of(shard, group, kind, label);
}
inline Key group_key(uint32_t shard, const GroupDigest& group, ElementKind kind, uint16_t label,
                     const Uuid16& element) {
  return Key::of(shard, group, kind, label, element);
}
inline bool lists_deleted_edge(ByteView group_key) {
  return group_key.substr(kShardSize + GroupDigest::kSize)
      .starts_with(Key::of(ElementKind::kEdge, kDeletedEdge).view());
}

// `ordval` is what `ordval::encode` gives; `index` is below `kRelationIndex`.
inline Key range_prefix(uint32_t shard, uint16_t index) { return Key::of(shard, index); }
inline Key range_prefix_value(uint32_t shard, uint16_t index, ByteView ordval) {
  return Key::of(shard, index, KeyText(ordval));
}
inline Key range_key(uint32_t shard, uint16_t index, ByteView ordval, ElementKind kind,
                     const Uuid16& element) {
  return Key::of(shard, index, KeyText(ordval), kind, element);
}

inline constexpr uint16_t kRelationIndex = 0xfffd;
inline constexpr uint16_t kDetachedSessionIndex = 0xfffe;
inline constexpr uint16_t kUniqueEntityIndex = 0xffff;

// Lists the facts of a source by their relation and by when they end, those without an end last.
inline Key relation_prefix(uint32_t shard, const Uuid16& source, std::string_view relation) {
  return Key::of(shard, kRelationIndex, source, fnv1a64(relation));
}
inline Key relation_until(uint32_t shard, const Uuid16& source, std::string_view relation,
                          std::optional<int64_t> end_us) {
  constexpr uint64_t kSign = uint64_t{1} << 63;  // negative numbers come first
  const int64_t last_us = end_us.value_or(std::numeric_limits<int64_t>::max());
  return Key::of(relation_prefix(shard, source, relation), static_cast<uint64_t>(last_us) ^ kSign);
}
inline Key relation_key(uint32_t shard, const Uuid16& source, std::string_view relation,
                        std::optional<int64_t> end_us, const Uuid16& fact) {
  return Key::of(relation_until(shard, source, relation, end_us), fact);
}

inline Key unique_entity_key(uint32_t shard, std::string_view group_id,
                             std::string_view normalized_name) {
  return Key::of(shard, kUniqueEntityIndex, static_cast<uint32_t>(group_id.size()),
                 KeyText(group_id), KeyText(normalized_name));
}
inline Key unique_entity_prefix(uint32_t shard, std::string_view group_id) {
  return unique_entity_key(shard, group_id, {});
}

// Lists a session whose checkpoints are deleted: only they told to which group its turns belong.
// The value is the whole name of that.
inline Key detached_session_prefix(uint32_t shard, std::string_view group_id) {
  return Key::of(shard, kDetachedSessionIndex, static_cast<uint32_t>(group_id.size()),
                 KeyText(group_id));
}
inline Key detached_session_key(uint32_t shard, std::string_view group_id, const Uuid16& session) {
  return Key::of(detached_session_prefix(shard, group_id).view(), session);
}

// v_vec, v_log, v_hnsw

inline Key vec_prefix(uint32_t shard, uint8_t vector_kind) { return Key::of(shard, vector_kind); }
inline Key vec_key(uint32_t shard, uint8_t vector_kind, const Uuid16& element) {
  return Key::of(shard, vector_kind, element);
}

inline constexpr auto& vlog_prefix = shard_prefix;
inline Key vlog_key(uint32_t shard, uint64_t applied_index, uint16_t seq) {
  return Key::of(shard, applied_index, seq);
}
// The exclusive upper bound of the rows up to and including this index.
inline Key vlog_upto(uint32_t shard, uint64_t applied_index) {
  const bool is_last = applied_index == std::numeric_limits<uint64_t>::max();
  return Key::of(shard, is_last ? applied_index : applied_index + 1);
}

inline constexpr auto& vhnsw_prefix = vec_prefix;
inline Key vhnsw_key(uint32_t shard, uint8_t vector_kind, HnswTag tag, ByteView suffix = {}) {
  return Key::of(shard, vector_kind, tag, suffix);
}

// s_outbox, s_meta, s_dedup, m_state

inline constexpr auto& outbox_prefix = shard_prefix;
inline Key outbox_key(uint32_t shard, uint64_t seq) { return Key::of(shard, seq); }

inline Key meta_key(uint32_t shard, MetaTag tag) { return Key::of(shard, tag); }
inline Key vmeta_key(uint32_t shard, uint8_t vector_kind) {
  return Key::of(shard, MetaTag::kVectorDimension, vector_kind);
}
inline Key pack_scope_counts_key(uint32_t shard, uint64_t scope) {
  return Key::of(shard, MetaTag::kPackScopeCounts, scope);
}
inline Key pack_cleanup_receipt_key(uint32_t shard, const Blake3Digest& batch) {
  return Key::of(shard, MetaTag::kPackCleanupReceipt, as_view(batch));
}

// The ids are short: nodes derive them, also from those of clients.
inline Key dedup_key(uint32_t shard, ByteView request_id) { return Key::of(shard, request_id); }

inline Key revocation_key(uint32_t shard, ByteView revocation_id) {
  return Key::of(shard, tag::kRevocation, revocation_id);
}

// t_post, t_stat, d_docid. A zero byte ends a term, so no term contains one.

inline constexpr uint8_t kEndOfTerm = 0;

// What the keys of a term's postings have between the shard and the zero byte.
inline Key posting_name(uint8_t field, ByteView term) { return Key::of(field, KeyText(term)); }
inline Key post_prefix(uint32_t shard, uint8_t field, ByteView term) {
  return Key::of(shard, field, KeyText(term), kEndOfTerm);
}
inline Key post_key(uint32_t shard, uint8_t field, ByteView term, const Uuid16& element) {
  return Key::of(shard, field, KeyText(term), kEndOfTerm, element);
}

inline Key stat_doclen_prefix(uint32_t shard, uint8_t field) {
  return Key::of(shard, tag::Stat::kDocLength, field);
}
inline Key stat_doclen_key(uint32_t shard, uint8_t field, const Uuid16& element) {
  return Key::of(shard, tag::Stat::kDocLength, field, element);
}
inline Key stat_df_key(uint32_t shard, uint8_t field, ByteView term) {
  return Key::of(shard, tag::Stat::kDocFrequency, field, KeyText(term), kEndOfTerm);
}
inline Key stat_corpus_key(uint32_t shard, uint8_t field) {
  return Key::of(shard, tag::Stat::kCorpus, field);
}

inline Key docid_forward_prefix(uint32_t shard) { return Key::of(shard, tag::Docid::kForward); }
inline Key docid_key(uint32_t shard, const Uuid16& element) {
  return Key::of(shard, tag::Docid::kForward, element);
}
inline Key docid_reverse_key(uint32_t shard, uint32_t docid) {
  return Key::of(shard, tag::Docid::kReverse, docid);
}
std::optional<Uuid16> docid_uuid_from_key(ByteView key);

// enrichment, enrich_pending, session_buffer, context_manifest

inline constexpr auto& enrichment_key = uuid_key;
inline constexpr auto& enrichment_prefix = shard_prefix;

// The size of the key prefix that the rows of one group and session, a lane, share.
inline constexpr size_t kEnrichPendingLaneSize = 28;

// `session` is cut or filled up with zeros to 16 bytes: an episode need not have one.
inline Key enrich_pending_key(uint32_t shard, std::string_view group_id, ByteView session,
                              uint64_t seq, const Uuid16& episode) {
  Uuid16 padded;
  session.copy(reinterpret_cast<char*>(padded.bytes.data()), Uuid16::kSize);
  return Key::of(shard, fnv1a64(group_id), padded, seq, episode);
}
inline constexpr auto& enrich_pending_prefix = shard_prefix;
inline Key enrich_pending_group_prefix(uint32_t shard, std::string_view group_id) {
  return Key::of(shard, fnv1a64(group_id));
}

struct PendingEpisode {
  uint64_t seq;
  Uuid16 episode;

  bool operator==(const PendingEpisode&) const = default;
};
std::optional<PendingEpisode> enrich_pending_parts(ByteView key);

inline constexpr auto& session_prefix = uuid_key;
inline Key session_msg_key(uint32_t shard, const Uuid16& session, uint64_t seq) {
  return Key::of(shard, session, seq);
}
std::optional<uint64_t> session_seq_from_key(ByteView key);

inline constexpr auto& context_manifest_key = pair_key;     // a `GroupDigest`, then the session
inline constexpr auto& context_manifest_prefix = uuid_key;  // of a `GroupDigest`

// challenges, delegations

inline Key challenge_key(uint32_t shard, const std::array<uint8_t, 32>& nonce) {
  return Key::of(shard, as_view(nonce));
}

inline Key delegation_key(uint32_t shard, ByteView delegation_id) {
  return Key::of(shard, delegation_id);
}

// stats, ref_index, dream_jobs, coherence, p_trans, p_trans_m, p_coact, fusion_w

inline constexpr auto& stats_key = pair_key;  // a `GroupDigest`, then the element
inline constexpr auto& stats_group_prefix = uuid_key;

inline constexpr auto& ref_key = pair_key;  // the referenced element, then the referring one
inline constexpr auto& ref_prefix = uuid_key;

// A job's key has 20 bytes and that of a group's coefficients 21; nothing else tells them apart.
inline constexpr auto& dream_job_key = uuid_key;
inline constexpr auto& dream_jobs_prefix = shard_prefix;
inline Key dream_coeffs_key(uint32_t shard, const GroupDigest& group) {
  return Key::of(shard, tag::kDreamCoeffs, group);
}

inline constexpr auto& coherence_key = uuid_key;  // of a `GroupDigest`

inline constexpr auto& p_trans_key = pair_key;  // from, to
inline constexpr auto& p_trans_m_key = pair_key;
inline constexpr auto& p_trans_from_prefix = uuid_key;
inline constexpr auto& p_trans_prefix = shard_prefix;
inline constexpr auto& p_trans_from_to_from_key = pair_from_key;

inline constexpr auto& pcoact_key = pair_key;  // the caller puts the smaller uuid first
inline constexpr auto& pcoact_prefix = shard_prefix;
inline constexpr auto& pcoact_pair_from_key = pair_from_key;

inline constexpr auto& fusion_w_key = uuid_key;  // of a `GroupDigest`

// trig_subs, ord_tree

inline constexpr auto& trig_sub_key = uuid_key;
inline constexpr auto& trig_subs_prefix = shard_prefix;
inline constexpr auto& trig_sub_uuid_from_key = uuid_from_key;

inline constexpr auto& ord_tree_key = pair_key;  // parent, child
inline constexpr auto& ord_tree_parent_prefix = uuid_key;
std::optional<Uuid16> ord_tree_child_from_key(ByteView key);

// g_edge_incidence. Every edge has a manifest and a history, and for each role that the shard holds
// an endpoint row, a derived row and a witness row; a node's summary counts its endpoint rows.

struct EdgeIncidence {
  RoleSet roles;
  EdgeEnds ends;

  bool operator==(const EdgeIncidence&) const = default;
};
inline Key edge_incidence_key(uint32_t shard, const Uuid16& edge) {
  return Key::of(shard, tag::Incidence::kManifest, edge);
}
Key edge_incidence_value(const EdgeIncidence& manifest);
std::optional<EdgeIncidence> parse_edge_incidence_value(ByteView value);

// The fields in the key of an endpoint row and, in another order, of its witness row.
struct EndpointIncidence {
  uint32_t shard;
  Uuid16 node;
  Role role;
  Uuid16 edge;

  bool operator==(const EndpointIncidence&) const = default;
};

inline Key endpoint_incidence_prefix(uint32_t shard, const Uuid16& node) {
  return Key::of(shard, tag::Incidence::kEndpoint, node);
}
inline Key endpoint_incidence_key(uint32_t shard, const Uuid16& node, Role role,
                                  const Uuid16& edge) {
  return Key::of(shard, tag::Incidence::kEndpoint, node, role, edge);
}
std::optional<EndpointIncidence> parse_endpoint_incidence_key(ByteView key);

inline Key edge_endpoint_incidence_prefix(uint32_t shard, const Uuid16& edge) {
  return Key::of(shard, tag::Incidence::kWitness, edge);
}
inline Key edge_endpoint_incidence_key(uint32_t shard, const Uuid16& edge, Role role,
                                       const Uuid16& node) {
  return Key::of(shard, tag::Incidence::kWitness, edge, role, node);
}
std::optional<EndpointIncidence> parse_edge_endpoint_incidence_key(ByteView key);

struct DerivedIncidence {
  uint32_t shard;
  Uuid16 edge;
  Role role;
  EdgeEnds ends;

  bool operator==(const DerivedIncidence&) const = default;
};
inline Key derived_incidence_prefix(uint32_t shard, const Uuid16& edge) {
  return Key::of(shard, tag::Incidence::kDerived, edge);
}
inline Key derived_incidence_key(uint32_t shard, const Uuid16& edge, Role role,
                                 const EdgeEnds& ends) {
  return Key::of(shard, tag::Incidence::kDerived, edge, role, ends.src, ends.etype, ends.dst);
}
std::optional<DerivedIncidence> parse_derived_incidence_key(ByteView key);

// The digests of a node's endpoint rows, XORed and added up as 256-bit big-endian numbers.
struct EndpointSummary {
  uint64_t count = 0;
  Blake3Digest xor_digest{};
  Blake3Digest sum_digest{};

  bool operator==(const EndpointSummary&) const = default;
};
inline Key endpoint_incidence_summary_key(uint32_t shard, const Uuid16& node) {
  return Key::of(shard, tag::Incidence::kSummary, node);
}
Key endpoint_incidence_summary_value(const EndpointSummary& summary);
std::optional<EndpointSummary> parse_endpoint_incidence_summary_value(ByteView value);

struct EdgeHistory {
  EdgeState state;
  RoleSet roles;
  EdgeEnds ends;

  bool operator==(const EdgeHistory&) const = default;
};
struct EdgeHistoryKey {
  uint32_t shard;
  Uuid16 edge;

  bool operator==(const EdgeHistoryKey&) const = default;
};
inline Key edge_history_prefix(uint32_t shard) { return Key::of(shard, tag::Incidence::kHistory); }
inline Key edge_history_key(uint32_t shard, const Uuid16& edge) {
  return Key::of(shard, tag::Incidence::kHistory, edge);
}
std::optional<EdgeHistoryKey> parse_edge_history_key(ByteView key);
Key edge_history_value(const EdgeHistory& history);
std::optional<EdgeHistory> parse_edge_history_value(ByteView value);

// Of all rows but the histories, which outlive their edges; in key order.
std::array<Key, 5> active_edge_incidence_prefixes(uint32_t shard);

// pack_index

struct PackRecordKey {
  uint32_t shard;
  uint64_t scope;
  ElementKind kind;
  Uuid16 element;

  bool operator==(const PackRecordKey&) const = default;
};
inline Key pack_record_prefix(uint32_t shard, uint64_t scope) {
  return Key::of(shard, tag::Pack::kRecord, scope);
}
inline Key pack_record_prefix(uint32_t shard, uint64_t scope, ElementKind kind) {
  return Key::of(shard, tag::Pack::kRecord, scope, kind);
}
inline Key pack_record_key(uint32_t shard, uint64_t scope, ElementKind kind,
                           const Uuid16& element) {
  return Key::of(shard, tag::Pack::kRecord, scope, kind, element);
}
std::optional<PackRecordKey> parse_pack_record_key(ByteView key);

inline Key pack_fork_marker_key(uint32_t shard, const Uuid16& marker) {
  return Key::of(shard, tag::Pack::kForkMarker, marker);
}

struct PackArtifactChunkKey {
  uint32_t shard;
  uint64_t scope;
  uint32_t ordinal;

  bool operator==(const PackArtifactChunkKey&) const = default;
};
inline Key pack_artifact_prefix(uint32_t shard, uint64_t scope) {
  return Key::of(shard, tag::Pack::kArtifactChunk, scope);
}
inline Key pack_artifact_chunk_key(uint32_t shard, uint64_t scope, uint32_t ordinal) {
  return Key::of(shard, tag::Pack::kArtifactChunk, scope, ordinal);
}
std::optional<PackArtifactChunkKey> parse_pack_artifact_chunk_key(ByteView key);

}  // namespace kelbrant::storage::keys
