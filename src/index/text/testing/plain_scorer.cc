#include "index/text/testing/plain_scorer.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "base/testing/test.h"
#include "graph/records.h"
#include "graph/text/fields.h"
#include "storage/testing/test_store.h"
#include "storage/values.h"

namespace kelbrant::index {
namespace {

using storage::AclTag;
using storage::Cf;
namespace keys = storage::keys;
using Key = std::pair<uint8_t, std::string>;  // a field and a term

struct Shard {
  // For each field, what the caller may see.
  std::map<uint8_t, std::map<Uuid16, float>> lengths;
  std::map<uint8_t, uint64_t> total_lengths;
  std::map<Key, std::map<Uuid16, float>> postings;
};

bool admits(const graph::AclFilter& filter, const std::optional<Bytes>& stored) {
  if (std::holds_alternative<graph::AclFilter::Unrestricted>(filter.scope)) return true;
  const auto tag = AclTag::from_bytes(stored.value_or(""));
  if (!tag) return false;
  const auto* tags = std::get_if<graph::AclFilter::Tags>(&filter.scope);
  return tags ? std::ranges::count(*tags, *tag) > 0 : tag->kind != AclTag::Kind::kPackScope;
}

Shard read(const storage::Store& store, uint32_t shard, const graph::AclFilter& filter) {
  const auto number = [](const Bytes& value) {
    return static_cast<float>(storage::values::read_varint(value)->value);
  };
  rivize::Txn txn = store.begin();
  Shard read;
  const storage::ShardRows rows = storage::shard_rows({txn, store, shard});
  for (const auto& [row, value] : rows) {
    const auto& [family, key] = row;
    if (family != Cf::kTStat || key[4] != 0) continue;
    const auto field = static_cast<uint8_t>(key[5]);
    const Uuid16 uuid = *keys::trailing_uuid(key);
    std::optional<Bytes> tag;
    if (field == graph::fields::kEdgeNameAndFact) {
      if (const auto edge = must(graph::get_edge({txn, store, shard}, uuid))) tag = edge->acl_tag;
    } else {
      if (const auto node = must(graph::get_node({txn, store, shard}, uuid))) tag = node->acl_tag;
    }
    if (!admits(filter, tag)) continue;
    read.lengths[field][uuid] = number(value);
    read.total_lengths[field] += static_cast<uint64_t>(number(value));
  }
  for (const auto& [row, value] : rows) {
    const auto& [family, key] = row;
    if (family != Cf::kTPost) continue;
    const auto field = static_cast<uint8_t>(key[4]);
    const Uuid16 uuid = *keys::trailing_uuid(key);
    if (!read.lengths[field].contains(uuid)) continue;
    read.postings[{field, key.substr(5, key.size() - 5 - 17)}][uuid] = number(value);
  }
  return read;
}

class PlainScorer {
 public:
  // Of the nodes or the edges.
  PlainScorer(const Shard& shard, uint8_t field, storage::ElementKind kind)
      : shard_(shard), field_(field), kind_(kind) {}

  std::optional<float> score(const Query& query, const Uuid16& element) const {
    const std::vector<Query::Word>& words = query.words();
    std::set<Key> leaves;
    bool is_disjunction = true;
    for (const Query::Word& word : words) {
      is_disjunction &= word.op == Query::Operator::kOr && word.terms.size() == 1;
      for (const std::string& term : word.terms) leaves.insert(key(word, term));
    }
    if (is_disjunction && leaves.size() > 1) return score_by_bounds(leaves, element);

    std::optional<float> sum;
    for (const Query::Word& word : words) {
      const auto all = score_of_all(word, word.terms, element);
      const auto others = score_of_all(word, word.or_terms, element);
      if (word.op == Query::Operator::kAnd && !(sum && (all || others))) {
        sum.reset();
        continue;
      }
      if (all) sum = sum.value_or(0) + *all;
      if (others) sum = sum.value_or(0) + *others;
    }
    return sum;
  }

 private:
  Key key(const Query::Word& word, const std::string& term) const {
    return {word.field.value_or(field_), term};
  }

  std::optional<float> score_of_all(const Query::Word& word, const std::vector<std::string>& terms,
                                    const Uuid16& element) const {
    std::optional<float> all;
    for (const std::string& term : terms) {
      const auto next = score(key(word, term), element);
      if (!next) return std::nullopt;
      all = all.value_or(0) + *next;
    }
    return all;
  }

  template <typename Map, typename K>
  static const typename Map::mapped_type& at(const Map& map, const K& key) {
    static const typename Map::mapped_type kNone{};
    const auto found = map.find(key);
    return found == map.end() ? kNone : found->second;
  }

  float idf(const Key& key) const {
    const auto n = static_cast<float>(at(shard_.lengths, key.first).size());
    const auto df = static_cast<float>(at(shard_.postings, key).size());
    return std::log(((n - df) + 0.5F) / (df + 0.5F) + 1.0F);
  }

  std::optional<float> score(const Key& key, const Uuid16& element) const {
    const auto& postings = at(shard_.postings, key);
    const auto posting = postings.find(element);
    if (posting == postings.end() || kind_of(key.first) != kind_) return std::nullopt;
    const auto& lengths = at(shard_.lengths, key.first);
    const auto total = static_cast<float>(at(shard_.total_lengths, key.first));
    const float mean = total / static_cast<float>(lengths.size());
    const float norm = (lengths.at(element) / std::max(mean, 0x1p-126F) * 0.75F + 0.25F) * 1.2F;
    return idf(key) * (posting->second * 2.2F) / (norm + posting->second);
  }

  // The sum begins with the terms that can give the most.
  std::optional<float> score_by_bounds(const std::set<Key>& leaves, const Uuid16& element) const {
    std::vector<Key> ordered(leaves.begin(), leaves.end());
    std::ranges::stable_sort(ordered, [&](const Key& a, const Key& b) {
      const float bound_a = std::max(idf(a), 0.0F) * 2.2F;
      const float bound_b = std::max(idf(b), 0.0F) * 2.2F;
      return bound_a != bound_b ? bound_a > bound_b : a.second < b.second;
    });
    std::optional<float> sum;
    for (const Key& leaf : ordered) {
      if (const auto more = score(leaf, element)) sum = sum.value_or(0) + *more;
    }
    return sum;
  }

  const Shard& shard_;
  const uint8_t field_;
  const storage::ElementKind kind_;
};

}  // namespace

std::vector<TextHit> plain_search(const storage::Store& store, uint32_t shard, uint8_t field,
                                  const Query& query, const graph::AclFilter& filter) {
  const Shard visible = read(store, shard, filter);
  std::vector<TextHit> hits;
  for (const auto& [any_field, lengths] : visible.lengths) {
    const PlainScorer scorer(visible, field, kind_of(any_field));
    for (const auto& [uuid, length] : lengths) {
      if (const auto score = scorer.score(query, uuid))
        hits.push_back({kind_of(any_field), uuid, *score});
    }
  }
  std::ranges::sort(hits, [](const TextHit& a, const TextHit& b) {
    return a.score != b.score ? a.score > b.score
                              : std::pair(a.element, a.kind) < std::pair(b.element, b.kind);
  });
  return hits;
}

}  // namespace kelbrant::index
