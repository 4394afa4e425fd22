// Builds what is stored for a turn (an episode): its uuids, the session's message, and the
// checkpoint from which background work enriches it. All functions are pure; the shard's leader
// chooses the turn's number and time.

#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "graph/types.h"
#include "wire/pb/effects.h"
#include "wire/pb/memory.h"

namespace kelbrant::graph {

// Groups may use the same session id: each has a session of its own.
Uuid16 session_uuid_from_id(std::string_view group_id, std::string_view session_id);

// The turn's number is hashed, too, so that the same words said twice are two episodes.
Uuid16 episode_uuid_from_parts(const Uuid16& session, uint64_t seq, pb::EpisodeKind kind,
                               int64_t t_ref_us, std::string_view group_id,
                               std::string_view source_description, ByteView content);

struct CanonicalEpisode {
  pb::AppendSessionMessage append;
  pb::PutEnrichment enrichment;
  Uuid16 episode_uuid;
  Uuid16 session_uuid;
  uint64_t seq = 0;
};

// `session` is the uuid of the request's session. Reviews and the content reference are left to the
// caller.
CanonicalEpisode canonicalize(pb::AddEpisodeRequest request, const Uuid16& session, uint64_t seq,
                              int64_t ingest_us, Bytes filter_snapshot);

// A stored document is enriched like the only turn of a session of its own, in a group that stands
// for its content. `content_key` names that session.
std::string content_session_id(std::string_view content_key);
pb::AddEpisodeRequest content_ingest_request(uint64_t content_acl_id, std::string_view content_key,
                                             Bytes content);
CanonicalEpisode canonicalize_content(uint64_t content_acl_id, std::string_view content_key,
                                      Bytes content, uint64_t seq, int64_t ingest_us);

// The access tag of what enrichment derives from an episode, given its checkpoint's snapshot.
Bytes record_acl_tag(ByteView snapshot, std::string_view group_id);

// Where a stored document lives, for a shard that links to it.
struct ContentTarget {
  Uuid16 node;
  uint32_t shard = 0;
  uint64_t routing_epoch = 0;
};

// Links an episode to the document that it was derived from: the episode's node, and an edge to the
// document. Both belong to the group, so that other groups with the same document do not learn that
// this one has it.
std::array<pb::Effect, 2> build_content_link(const storage::SchemaRegistry& names,
                                             const Uuid16& episode, const std::string& group_id,
                                             const ContentTarget& content, int64_t ingest_us);

}  // namespace kelbrant::graph
