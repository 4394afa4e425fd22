#include "index/vector/persist.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>

#include <fmt/core.h>

#include "graph/applied.h"
#include "index/vector/hnsw.h"
#include "storage/keys.h"
#include "storage/scan.h"
#include "wire/codec.h"
#include "wire/pb/effects.h"
#include "wire/pb/projections.h"

namespace kelbrant::index {

using storage::Cf;
using storage::HnswTag;
using storage::Key;
using storage::Walk;
namespace keys = storage::keys;

namespace {

// The row `HnswTag::kHeader`.
struct Header {
  static constexpr uint8_t kVersion = 2;
  static constexpr size_t kSize = 38;

  Bytes encode() const {
    Bytes row(1, static_cast<char>(kVersion));
    append_le(row, applied_index);
    append_le(row, dimension);
    append_le(row, params.m);
    append_le(row, params.m0);
    append_le(row, params.ef_construction);
    append_le(row, max_level);
    append_le(row, nodes);
    append_le(row, static_cast<uint8_t>(entry_point.has_value()));
    append_le(row, entry_point.value_or(0));
    return row;
  }

  static PersistResult<Header> decode(ByteView row) {
    // Beyond these no index is written, and a walk would need absurd amounts of memory.
    constexpr uint32_t kMostLinks = 4096;
    if (row.size() != kSize || row[0] != kVersion)
      return fail(PersistError::malformed("v_hnsw header"));
    const auto number = [&](size_t at) { return load_le<uint32_t>(&row[at]); };
    Header header{.applied_index = load_le<uint64_t>(&row[1]),
                  .dimension = number(9),
                  .params = {number(13), number(17), number(21)},
                  .max_level = number(25),
                  .nodes = number(29)};
    if (row[33] != 0) header.entry_point = number(34);
    const HnswParams& params = header.params;
    const bool is_sound = params.m >= 2 && params.m <= kMostLinks && params.m0 >= params.m &&
                          params.m0 <= kMostLinks && params.ef_construction > 0 &&
                          (header.nodes == 0 || header.dimension > 0) &&
                          header.entry_point.value_or(0) < std::max(header.nodes, 1U);
    if (!is_sound) return fail(PersistError::malformed("v_hnsw header"));
    return header;
  }

  uint64_t applied_index = 0;
  uint32_t dimension = 0;
  HnswParams params;
  uint32_t max_level = 0;
  uint32_t nodes = 0;
  std::optional<uint32_t> entry_point;
};

Key header_key(const VectorRows& rows) {
  return keys::vhnsw_key(rows.shard, rows.kind, HnswTag::kHeader);
}

Key image_key(const VectorRows& rows, HnswTag tag, uint32_t id) {
  return keys::vhnsw_key(rows.shard, rows.kind, tag, Key::of(id));
}

Key links_key(const VectorRows& rows, uint32_t id, uint32_t layer) {
  return keys::vhnsw_key(rows.shard, rows.kind, HnswTag::kNeighbors, Key::of(id, layer));
}

// The numbers that end a key of the image.
constexpr size_t kImagePrefixSize = keys::kShardSize + 2;

PersistResult<size_t> whole_length(ByteView vector) {
  if (vector.size() % sizeof(float) != 0) return fail(PersistError::malformed("v_vec f32 blob"));
  return vector.size() / sizeof(float);
}

PersistResult<Uuid16> element_of(ByteView key) {
  if (key.size() != keys::vec_key(0, 0, {}).size()) {
    return fail(PersistError::malformed("v_vec key length"));
  }
  return *keys::trailing_uuid(key);
}

// Gathers vectors until there are enough to be linked together, or the caller has no more.
class Inserter {
 public:
  Inserter(Hnsw& index, Team& team) : index_(index), team_(team) {}

  void add(const Uuid16& uuid, ByteView vector, std::optional<AclTag> tag) {
    if (used_ == Graph::kBatch) flush();
    if (vectors_.size() == used_) vectors_.emplace_back();
    vectors_[used_].assign(vector);
    elements_.push_back({uuid, vectors_[used_], tag});
    ++used_;
  }

  void flush() {
    index_.insert(elements_, team_);
    elements_.clear();
    used_ = 0;
  }

 private:
  Hnsw& index_;
  Team& team_;
  std::deque<Bytes> vectors_;
  std::vector<Hnsw::Element> elements_;
  size_t used_ = 0;
};

}  // namespace

PersistError::PersistError(const rivize::VeskError& cause)
    : message_(fmt::format("storage error: {}", cause.message())) {}

PersistError PersistError::malformed(std::string_view what) {
  return PersistError(fmt::format("malformed {}", what));
}

PersistError PersistError::vlog_decode(const wire::DecodeError& cause) {
  return PersistError(fmt::format("v_log decode: {}", cause.message()));
}

// --- Following the vectors ---

PersistResult<std::optional<AclTag>> record_acl_tag(rivize::Txn& txn, const VectorRows& rows,
                                                    const Uuid16& element) {
  const bool is_node = belongs_to_nodes(rows.kind);
  const auto row = TRY(
      txn.find(rows.store[is_node ? Cf::kGNode : Cf::kGEdge], keys::uuid_key(rows.shard, element)));
  if (!row) return std::nullopt;
  const auto tag_in = [&]<typename Record>(const Record*) -> PersistResult<std::optional<AclTag>> {
    const auto record = wire::decode<Record>(*row);
    if (!record) return fail(PersistError::vlog_decode(record.error()));
    const auto tag = AclTag::from_bytes(record->acl_tag);
    return tag ? std::optional(*tag) : std::nullopt;
  };
  return is_node ? tag_in(static_cast<const pb::NodeTagProjection*>(nullptr))
                 : tag_in(static_cast<const pb::EdgeTagProjection*>(nullptr));
}

PersistResult<std::unique_ptr<Hnsw>> bulk_build_from_vvec(rivize::Txn& txn, const VectorRows& rows,
                                                          Team& team) {
  // The first vector nearly always has the length of the others.
  std::optional<size_t> dimension;
  while (true) {
    std::unique_ptr<Hnsw> index;
    std::optional<Inserter> inserter;
    TRY(storage::scan_prefix(txn, rows.store[Cf::kVVec], keys::vec_prefix(rows.shard, rows.kind),
                             [&](ByteView key, ByteView vector) -> PersistResult<> {
                               const Uuid16 element = TRY(element_of(key));
                               const size_t length = TRY(whole_length(vector));
                               if (!index) {
                                 index = std::make_unique<Hnsw>(dimension.value_or(length));
                                 inserter.emplace(*index, team);
                               }
                               inserter->add(element, vector,
                                             TRY(record_acl_tag(txn, rows, element)));
                               return {};
                             }));
    if (!index) return std::make_unique<Hnsw>();
    inserter->flush();
    dimension = index->commoner_dimension();
    if (!dimension) return index;
  }
}

PersistResult<ChangedVectors> changed_since(rivize::Txn& txn, const storage::Store& store,
                                            uint32_t shard, uint64_t applied_index) {
  ChangedVectors changed;
  std::array<std::unordered_set<Uuid16>, kVectorKinds> seen;
  const auto end = storage::prefix_end(keys::vlog_prefix(shard));
  const Key from = keys::vlog_upto(shard, applied_index);
  TRY(storage::scan(txn.new_iterator_bounded(store[Cf::kVLog], rivize::Bound::included(from),
                                             end ? rivize::Bound::excluded(*end) : rivize::Bound{}),
                    [&](ByteView, ByteView value) -> PersistResult<> {
                      const auto op = wire::decode<pb::VecOp>(value);
                      if (!op) return fail(PersistError::vlog_decode(op.error()));
                      const auto kind = static_cast<uint8_t>(op->vkind);
                      if (kind >= kVectorKinds) return {};
                      const auto element = Uuid16::from_bytes(op->uuid);
                      if (!element) return fail(PersistError::malformed("v_log VecOp uuid"));
                      if (seen[kind].insert(*element).second) changed[kind].push_back(*element);
                      return {};
                    }));
  return changed;
}

PersistResult<> replay(rivize::Txn& txn, const VectorRows& rows, std::span<const Uuid16> changed,
                       Hnsw& index, Team& team) {
  Inserter inserter(index, team);
  for (const Uuid16& element : changed) {
    const std::optional<AclTag> tag = TRY(record_acl_tag(txn, rows, element));
    const auto vector =
        TRY(txn.find(rows.store[Cf::kVVec], keys::vec_key(rows.shard, rows.kind, element)));
    if (vector) {
      TRY(whole_length(*vector));
      inserter.add(element, *vector, tag);
    } else {
      index.tombstone(element);
    }
  }
  inserter.flush();
  return {};
}

// --- Loading ---

PersistResult<std::unique_ptr<Hnsw>> load(rivize::Txn& txn, const VectorRows& rows, Team& team) {
  rivize::ColumnFamily& image = rows.store[Cf::kVHnsw];
  const auto header_row = TRY(txn.find(image, header_key(rows)));
  if (!header_row) return bulk_build_from_vvec(txn, rows, team);
  const Header header = TRY(Header::decode(*header_row));
  if (header.applied_index > TRY(graph::read_applied_index_in_txn(txn, rows.store, rows.shard))) {
    return fail(PersistError::malformed("v_hnsw watermark ahead of applied index"));
  }
  auto index = std::make_unique<Hnsw>(header.dimension, header.params);
  const size_t vector_size = header.dimension * sizeof(float);

  // Rows beyond the nodes, or beyond the level of a node, are leftovers of earlier images.
  const auto prefix = [&](HnswTag tag) { return keys::vhnsw_key(rows.shard, rows.kind, tag); };
  const auto number = [](ByteView key, size_t place) {
    return load_be<uint32_t>(&key[kImagePrefixSize + place * sizeof(uint32_t)]);
  };
  const auto has_numbers = [](ByteView key, size_t count) {
    return key.size() == kImagePrefixSize + count * sizeof(uint32_t);
  };

  uint32_t nodes = 0;
  TRY(storage::scan_prefix(
      txn, image, prefix(HnswTag::kIdMap), [&](ByteView key, ByteView row) -> PersistResult<Walk> {
        if (nodes == header.nodes) return Walk::kStop;
        constexpr size_t kSize = Uuid16::kSize + 1 + sizeof(uint32_t);
        if (!has_numbers(key, 1) || number(key, 0) != nodes || row.size() != kSize) {
          return fail(PersistError::malformed("v_hnsw idmap row"));
        }
        const auto level = load_le<uint32_t>(&row[Uuid16::kSize + 1]);
        if (level > Graph::kMaxLevel) {
          return fail(PersistError::malformed("v_hnsw idmap row"));
        }
        index->load_node(
            {Uuid16::load(row.data()), row[Uuid16::kSize] != 0, static_cast<uint8_t>(level)});
        ++nodes;
        return Walk::kContinue;
      }));
  if (nodes < header.nodes) return fail(PersistError::malformed("v_hnsw idmap row"));
  if (header.entry_point && index->graph().level(*header.entry_point) != header.max_level) {
    return fail(PersistError::malformed("v_hnsw header"));
  }

  TRY(storage::scan_prefix(txn, image, prefix(HnswTag::kVector),
                           [&](ByteView key, ByteView row) -> PersistResult<> {
                             if (!has_numbers(key, 1) || number(key, 0) >= nodes) return {};
                             if (row.size() != vector_size)
                               return fail(PersistError::malformed("v_hnsw vec dim"));
                             index->load_vector(number(key, 0), row);
                             return {};
                           }));

  // The links of an id belong to the vector that it had. If its element has got another one since,
  // or none, that one is lost.
  std::vector<Uuid16> changed =
      std::move(TRY(changed_since(txn, rows.store, rows.shard, header.applied_index))[rows.kind]);
  const std::unordered_set<Uuid16> has_changed(changed.begin(), changed.end());
  std::vector<Uuid16> unchanged;
  TRY(storage::scan_prefix(txn, rows.store[Cf::kVVec], keys::vec_prefix(rows.shard, rows.kind),
                           [&](ByteView key, ByteView vector) -> PersistResult<> {
                             const Uuid16 element = TRY(element_of(key));
                             if (has_changed.contains(element)) return {};
                             const auto id = index->newest_id(element);
                             if (id && vector.size() == vector_size &&
                                 !index->node(*id).is_tombstone) {
                               index->load_vector(*id, vector);
                               unchanged.push_back(element);
                             } else {
                               changed.push_back(element);
                             }
                             return {};
                           }));

  TRY(storage::scan_prefix(txn, image, prefix(HnswTag::kNeighbors),
                           [&](ByteView key, ByteView row) -> PersistResult<> {
                             if (!has_numbers(key, 2))
                               return fail(PersistError::malformed("v_hnsw links blob"));
                             const uint32_t id = number(key, 0);
                             const uint32_t layer = number(key, 1);
                             if (id >= nodes || layer > index->graph().level(id) || row.empty())
                               return {};
                             std::vector<uint32_t> links(row.size() / sizeof(uint32_t));
                             const size_t most = layer == 0 ? header.params.m0 : header.params.m;
                             if (row.size() % sizeof(uint32_t) != 0 || links.size() > most) {
                               return fail(PersistError::malformed("v_hnsw links blob"));
                             }
                             std::memcpy(links.data(), row.data(), row.size());
                             const auto leads_outside = [&](uint32_t link) {
                               return link >= nodes || index->graph().level(link) < layer;
                             };
                             if (std::ranges::any_of(links, leads_outside)) {
                               return fail(PersistError::malformed("v_hnsw links blob"));
                             }
                             index->load_links(id, layer, links);
                             return {};
                           }));

  index->finish_loading(header.entry_point, team);
  for (const Uuid16& element : unchanged) {
    index->set_tag(element, TRY(record_acl_tag(txn, rows, element)));
  }
  TRY(replay(txn, rows, changed, *index, team));
  return index;
}

// --- Storing ---

namespace {

PersistResult<uint64_t> write_node_rows(rivize::Txn& txn, const VectorRows& rows, const Hnsw& index,
                                        uint32_t id) {
  rivize::ColumnFamily& image = rows.store[Cf::kVHnsw];
  const Hnsw::Node node = index.node(id);
  Bytes row = node.uuid.to_bytes();
  append_le(row, static_cast<uint8_t>(node.is_tombstone));
  append_le(row, uint32_t{node.level});
  TRY(txn.put(image, image_key(rows, HnswTag::kIdMap, id), row));
  uint64_t written = 1;

  // The vector of the newest id is the element's own. An older one is kept here, because the graph
  // leads through it.
  if (index.newest_id(node.uuid) == id || index.vector(id).empty()) {
    TRY(txn.remove(image, image_key(rows, HnswTag::kVector, id)));
  } else {
    TRY(txn.put(image, image_key(rows, HnswTag::kVector, id), index.vector(id)));
    ++written;
  }
  for (uint32_t layer = 0; layer <= node.level; ++layer) {
    const std::span<const uint32_t> links = index.graph().links(id, layer);
    if (links.empty()) {
      TRY(txn.remove(image, links_key(rows, id, layer)));
    } else {
      TRY(txn.put(image, links_key(rows, id, layer),
                  {reinterpret_cast<const char*>(links.data()), links.size_bytes()}));
      ++written;
    }
  }
  return written;
}

PersistResult<uint64_t> write_header(rivize::Txn& txn, const VectorRows& rows, const Hnsw& index,
                                     uint64_t applied_index) {
  Header header{.applied_index = applied_index, .params = index.graph().params()};
  if (const uint64_t nodes = index.sizes().nodes; nodes > 0) {
    header.dimension = static_cast<uint32_t>(index.dimension());
    header.max_level = index.graph().max_level();
    header.nodes = static_cast<uint32_t>(nodes);
    header.entry_point = index.graph().entry_point();
  }
  TRY(txn.put(rows.store[Cf::kVHnsw], header_key(rows), header.encode()));
  return 1;
}

}  // namespace

PersistResult<uint64_t> persist_full(rivize::Txn& txn, const VectorRows& rows, const Hnsw& index,
                                     uint64_t applied_index) {
  rivize::ColumnFamily& image = rows.store[Cf::kVHnsw];
  TRY(storage::scan(storage::key_iterator(txn, image, keys::vhnsw_prefix(rows.shard, rows.kind)),
                    [&](ByteView key, ByteView) { return txn.remove(image, key); }));
  uint64_t written = TRY(write_header(txn, rows, index, applied_index));
  const auto nodes = static_cast<uint32_t>(index.sizes().nodes);
  for (uint32_t id = 0; id < nodes; ++id) written += TRY(write_node_rows(txn, rows, index, id));
  return written;
}

PersistResult<uint64_t> persist_incremental(rivize::Txn& txn, const VectorRows& rows,
                                            const Hnsw& index, uint64_t applied_index) {
  if (!TRY(txn.find(rows.store[Cf::kVHnsw], header_key(rows)))) {
    return persist_full(txn, rows, index, applied_index);
  }
  uint64_t written = TRY(write_header(txn, rows, index, applied_index));
  for (const uint32_t id : index.dirty()) written += TRY(write_node_rows(txn, rows, index, id));
  return written;
}

}  // namespace kelbrant::index
