#include "graph/apply/testing/random_batches.h"

#include <cmath>
#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

#include "base/hash/cid.h"
#include "base/random.h"
#include "graph/builtins/names.h"
#include "graph/builtins/vector_kinds.h"
#include "graph/types.h"
#include "storage/pvalue.h"
#include "storage/testing/samples.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

using storage::numbered_uuid;
using storage::Value;

constexpr uint64_t kNodes = 12;
constexpr uint64_t kEdges = 20;
constexpr uint64_t kFirstEdge = 100;
constexpr uint64_t kEpisodes = 6;
constexpr uint32_t kOtherShard = 5;
constexpr uint64_t kPackScope = 9;

class BatchMaker {
 public:
  BatchMaker(uint64_t seed, uint64_t number, uint32_t shard)
      : random_(seed ^ Random(number).next()), number_(number), shard_(shard) {}

  pb::EffectsBatch batch() {
    pb::EffectsBatch batch = random_.one_in(25) ? pack_batch() : ordinary_batch();
    if (random_.one_in(4)) spoil(batch);
    return batch;
  }

 private:
  pb::EffectsBatch ordinary_batch() {
    pb::EffectsBatch batch{
        .shard_id = shard_, .request_id = request_id(number_), .created_at_us = now_us()};
    if (random_.one_in(10)) batch.interned.emplace("City", 6);
    if (random_.one_in(10)) batch.interned_etypes.emplace("REFINES", 7);
    for (auto n = random_.between(1, 9); n > 0; --n) batch.effects.push_back(effect());
    return batch;
  }

  // Changes some bytes of the encoded batch. What still decodes has wrong lengths, unknown values,
  // fields that are absent or twice there, and numbers out of every range.
  void spoil(pb::EffectsBatch& batch) {
    for (int attempt = 0; attempt < 10; ++attempt) {
      Bytes bytes = wire::encode(batch);
      for (auto n = random_.between(1, 4); n > 0; --n) {
        bytes[random_.below(bytes.size())] = static_cast<char>(random_.next());
      }
      auto spoilt = wire::decode<pb::EffectsBatch>(bytes);
      if (!spoilt) continue;
      // With another request id or time, a repeated batch could be applied again.
      spoilt->request_id = batch.request_id;
      spoilt->created_at_us = batch.created_at_us;
      batch = *std::move(spoilt);
      return;
    }
  }

  static Bytes request_id(uint64_t number) { return "req" + numbered_uuid(number).to_bytes(); }

  int64_t now_us() const { return static_cast<int64_t>(number_ + 1) * 1'000'000; }

  template <typename T>
  T any_of(std::initializer_list<T> choices) {
    return choices.begin()[random_.below(choices.size())];
  }

  std::string text() {
    return any_of<std::string>({"", "the", "Ada Lovelace", "an engine of numbers",
                                "numbers and engines", "she wrote a program"});
  }
  std::string group() { return any_of<std::string>({"a", "a", "b", "b", ""}); }

  // Only entities of one group can be merged.
  static std::string usual_group(uint64_t node) { return node < kNodes / 3 ? "b" : "a"; }

  Bytes node() { return numbered_uuid(random_.below(kNodes)).to_bytes(); }
  Bytes edge() {
    // Writers choose uuids, so an edge may have that of a node.
    if (random_.one_in(20)) return node();
    return numbered_uuid(kFirstEdge + random_.below(kEdges)).to_bytes();
  }
  Bytes element() { return random_.one_in(2) ? node() : edge(); }
  Bytes nonce() { return Bytes(32, static_cast<char>(random_.below(3))); }
  Bytes episode() { return numbered_uuid(200 + random_.below(kEpisodes)).to_bytes(); }

  // Installs some records of the only pack, or removes it. Refused if an ordinary element has the
  // uuid of a record.
  pb::EffectsBatch pack_batch() {
    pb::EffectsBatch batch{.shard_id = shard_,
                           .request_id = numbered_uuid(number_).to_bytes(),
                           .created_at_us = now_us(),
                           .write_origin = pb::WriteOrigin::kPackInstall};
    if (random_.one_in(3)) {
      batch.write_origin = pb::WriteOrigin::kPackCleanup;
      batch.effects = {pb::Effect::wipe_data({.category = pb::WipeCategory::kGraph,
                                              .group_id = pack_group(),
                                              .pack_scope_id = kPackScope})};
      if (random_.one_in(2)) {
        const Key row = keys::pack_record_key(shard_, kPackScope, storage::ElementKind::kNode,
                                              numbered_uuid(300));
        batch.request_id.clear();
        batch.effects = {
            pb::Effect::wipe_rows({.family = std::to_underlying(Cf::kPackIndex),
                                   .keys = {Bytes(row.view().substr(keys::kShardSize))}})};
      }
      return batch;
    }
    const Bytes acl_tag = AclTag{AclTag::Kind::kPackScope, kPackScope}.to_bytes();
    const Uuid16 nodes[] = {numbered_uuid(300), numbered_uuid(random_.below(kNodes))};
    for (const Uuid16& node : nodes) {
      batch.effects.push_back(pb::Effect::put_node({.uuid = node.to_bytes(),
                                                    .labels = {labels::kEntity},
                                                    .name = "an engine",
                                                    .group_id = pack_group(),
                                                    .acl_tag = acl_tag}));
    }
    const Uuid16 edge = numbered_uuid(301);
    batch.effects.push_back(pb::Effect::put_edge({.edge_uuid = edge.to_bytes(),
                                                  .etype = etypes::kRelatesTo,
                                                  .src = nodes[0].to_bytes(),
                                                  .dst = nodes[1].to_bytes(),
                                                  .name = "knows",
                                                  .group_id = pack_group(),
                                                  .acl_tag = acl_tag}));
    return batch;
  }
  static std::string pack_group() {
    return "pack:" + Cid{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'c')}.to_text();
  }

  pb::Effect effect() {
    const uint64_t dice = random_.below(100);
    if (dice < 22) return pb::Effect::put_node(node_record());
    if (dice < 50) return pb::Effect::put_edge(edge_record());
    if (dice < 54) return pb::Effect::delete_node({.uuid = node(), .detach = random_.one_in(2)});
    if (dice < 60) return pb::Effect::delete_edge({.edge_uuid = edge()});
    if (dice < 66) {
      return pb::Effect::set_vector({.vkind = static_cast<uint32_t>(random_.below(kVectorKinds)),
                                     .uuid = element(),
                                     .values = {0.5f, static_cast<float>(random_.below(9))}});
    }
    if (dice < 72) return pb::Effect::mirror(mirror());
    if (dice < 76) return removal();
    return row();
  }

  pb::NodeRecord node_record() {
    const uint64_t number = random_.below(kNodes);
    const std::string group_id = random_.one_in(10) ? group() : usual_group(number);
    pb::NodeRecord record{.uuid = numbered_uuid(number).to_bytes(),
                          .labels = any_of<std::vector<uint32_t>>(
                              {{labels::kEntity}, {labels::kEntity}, {2}, {3, 1}, {6, 6}, {}}),
                          .name = text(),
                          .group_id = group_id,
                          .acl_tag = AclTag::group_for(group_id).to_bytes(),
                          .created_at_us = now_us(),
                          .summary = text()};
    for (const std::string_view name :
         {"confidence", "content", "aliases", "valid_at", "disputed_facts", "superseded_by"}) {
      if (random_.one_in(6)) record.attributes.emplace(name, attribute());
    }
    return record;
  }

  pb::PValue attribute() {
    switch (random_.below(8)) {
      case 0:
        return pb::PValue::float_value(any_of({0.25, -0.0, 1e308, -1e308, std::nan("")}));
      case 1:
        return pb::PValue::int_value(static_cast<int64_t>(random_.next()));
      case 2:
        return pb::PValue::timestamp_us(now_us());
      case 3:
        return pb::PValue::list_value({.items = {attribute(), attribute()}});
      case 4:
        return {};
      default:
        return pb::PValue::string_value(text());
    }
  }

  pb::EdgeRecord edge_record() {
    const std::string group_id = group();
    pb::EdgeRecord record{.edge_uuid = edge(),
                          .etype = any_of<uint32_t>({1, 1, 1, 2, 7}),
                          .src = node(),
                          .dst = node(),
                          .name = text(),
                          .fact = text(),
                          .group_id = group_id,
                          .acl_tag = AclTag::group_for(group_id).to_bytes(),
                          .t_created_us = now_us()};
    if (random_.one_in(3)) record.t_valid_us = now_us();
    if (random_.one_in(4)) record.dst_shard = any_of<uint32_t>({shard_, kOtherShard, 6});
    for (auto n = random_.below(3); n > 0; --n) record.episodes.push_back(episode());
    return record;
  }

  pb::MirrorOut mirror() {
    pb::MirrorOut mirror{.target_shard = random_.one_in(4) ? kOtherShard : shard_};
    switch (random_.below(4)) {
      case 0:
        mirror.effect = pb::Effect::delete_edge({.edge_uuid = edge()});
        break;
      case 1:
        mirror.effect = effect();  // perhaps a mirror again
        break;
      default:
        mirror.effect = pb::Effect::put_edge(edge_record());
        mirror.etype_name = any_of<std::string>({"", "RELATES_TO", "MENTIONS", "REFINES"});
    }
    return mirror;
  }

  pb::Effect removal() {
    switch (random_.below(12)) {
      case 0:
      case 1:
      case 2:
      case 3:
        return pb::Effect::delete_vector(
            {.vkind = static_cast<uint32_t>(random_.below(kVectorKinds)), .uuid = element()});
      case 4:
        return pb::Effect::trim_outbox({.upto_seq = random_.below(number_ + 1)});
      case 5:
        return pb::Effect::purge_dedup({.request_ids = {request_id(number_ / 2)}});
      case 6:
        return pb::Effect::delete_trigger_sub({.sub_uuid = episode()});
      case 7:
      case 8:
        return pb::Effect::wipe_rows(some_row());
      default:
        return merge();
    }
  }

  pb::WipeRows some_row() {
    const Bytes small_number(1, static_cast<char>(random_.below(3)));
    const auto row = [](Cf family, Bytes key) {
      return pb::WipeRows{.family = std::to_underlying(family), .keys = {std::move(key)}};
    };
    switch (random_.below(7)) {
      case 0:
        return row(Cf::kGNode, node());
      case 1:
        return row(Cf::kGEdge, edge());
      case 2:
        return row(Cf::kEnrichment, episode());
      case 3:
        return row(Cf::kVVec, small_number + element());
      case 4:
        return row(Cf::kXGroup, keys::group_key(shard_, storage::group_digest(group()),
                                                storage::ElementKind::kEdge, keys::kDeletedEdge,
                                                Uuid16::load(edge().data()))
                                    .to_bytes()
                                    .substr(keys::kShardSize));
      case 5:
        return row(Cf::kTStat, Bytes(1, '\0') + small_number + element());
      default:
        return row(Cf::kDDocid, Bytes(1, '\0') + element());
    }
  }

  pb::Effect merge() {
    const uint64_t winner = random_.below(kNodes);
    pb::MergeEntities merge{.group_id = usual_group(winner),
                            .winner_uuid = numbered_uuid(winner).to_bytes(),
                            .reason = "the same"};
    for (auto n = random_.between(1, 3); n > 0; --n) {
      const uint64_t loser = random_.below(kNodes);
      if (loser == winner || usual_group(loser) != merge.group_id) continue;
      merge.loser_uuids.push_back(numbered_uuid(loser).to_bytes());
    }
    return pb::Effect::merge_entities(std::move(merge));
  }

  pb::Effect row() {
    const auto some_state = [&] { return static_cast<pb::EnrichState>(random_.below(12)); };
    switch (random_.below(16)) {
      case 0:
      case 1: {
        const uint64_t number = random_.below(kEpisodes);
        pb::PutEnrichment effect{.episode_uuid = numbered_uuid(200 + number).to_bytes(),
                                 .checkpoint = pb::EnrichCheckpoint{.state = some_state(),
                                                                    .session_uuid = episode(),
                                                                    .seq = number,
                                                                    .group_id = group()}};
        if (random_.one_in(3)) effect.expect_state = some_state();
        return pb::Effect::put_enrichment(std::move(effect));
      }
      case 2:
        return pb::Effect::append_session_message(
            {.session_uuid = episode(),
             .seq = number_,
             .message = pb::SessionMessage{.content = text(), .expires_at_us = now_us()}});
      case 3:
        return pb::Effect::put_unique_entity(
            {.group_id = group(), .normalized_name = text(), .uuid = node()});
      case 4:
        return pb::Effect::degrade_element({.element_uuid = node(),
                                            .tier = static_cast<uint32_t>(random_.below(4)),
                                            .restore = random_.one_in(3)});
      case 5:
        return pb::Effect::put_hebbian_weight(
            {.edge_uuid = edge(), .weight_bits = 0x3f000000, .potentiated = random_.one_in(2)});
      case 6:
        return pb::Effect::put_dream_job(
            {.job_uuid = episode(),
             .job = pb::DreamJob{.scope = pb::DreamScope::group_id(group())}});
      case 7:
        return pb::Effect::put_context_manifest(
            {.session_uuid = episode(),
             .manifest = pb::ContextManifest{.entries = {{.uuid = node(), .score = 0.5}}}});
      case 8:
        return pb::Effect::put_p_trans_m(
            {.from_uuid = node(), .to_uuid = node(), .count = number_});
      case 9:
        return pb::Effect::put_fusion_weights(
            {.group_id = group(), .weights = pb::FusionWeights{.weights = {1, 2}, .dims = 8}});
      case 10:
        return pb::Effect::put_trigger_sub(
            {.sub = pb::TriggerSub{.sub_uuid = episode(), .group_id = group()}});
      case 11:
        return pb::Effect::put_dream_coeffs({.group_id = group(), .coeffs = pb::DreamCoeffs()});
      case 12:
        return pb::Effect::put_challenge({.challenge = pb::Challenge{.nonce = nonce()}});
      case 13:
        return pb::Effect::purge_challenges({.nonces = {nonce()}});
      case 14:
        return pb::Effect::put_pack_fork_marker({.marker_id = episode(),
                                                 .group_id = group(),
                                                 .pack_cid = "cid",
                                                 .operation_id = "fork"});
      default:
        return pb::Effect::put_tree_ordinal({.parent_uuid = node(),
                                             .child_uuid = node(),
                                             .ordinal = static_cast<uint32_t>(number_)});
    }
  }

  Random random_;
  const uint64_t number_;
  const uint32_t shard_;
};

}  // namespace

pb::EffectsBatch random_batch(uint64_t seed, uint64_t number, uint32_t shard) {
  return BatchMaker(seed, number, shard).batch();
}

}  // namespace kelbrant::graph
