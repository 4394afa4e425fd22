#include "raft/core/testing/checker.h"

#include <algorithm>
#include <functional>

#include <fmt/core.h>

#include "base/random.h"
#include "base/testing/test.h"

namespace kelbrant::raft::core {

uint64_t digest_after(uint64_t digest, const Entry& entry) {
  if (entry.command().empty()) return digest;
  return Random(digest ^ std::hash<ByteView>()(entry.command())).next();
}

void Checker::require(bool holds, NodeId member, std::string_view otherwise) {
  if (!holds && violation_.empty()) violation_ = fmt::format("member {}: {}", member, otherwise);
}

// If equal index and term mean an equal entry and an equal term before it, they mean equal logs.
// Payloads are compared by address, so none may have been copied either.
void Checker::saw_entries(NodeId member, Term previous_term, std::span<const Entry> entries) {
  for (const Entry& entry : entries) {
    const Written& first =
        written_.try_emplace({entry.index, entry.term}, entry, previous_term).first->second;
    require(first.previous_term == previous_term && first.entry.data == entry.data &&
                first.entry.change == entry.change && first.entry.context == entry.context,
            member, "different entries at one index and term");
    if (entry.is_change()) last_change_ = std::max(last_change_, entry.index);
    previous_term = entry.term;
  }
}

void Checker::saw_member(const RawNode& node, MemoryStorage& disk, Index& checked) {
  highest_term_ = std::max(highest_term_, node.term());
  while (checked < std::min(node.committed(), node.persisted())) {
    if (auto term = disk.term(++checked)) saw_commit(node.id(), checked, *term);
  }
  if (node.role() == Role::kLeader) saw_leader(node, disk);
  if (const ConfState& conf = node.conf_state(); conf.index > 0) {
    require(confs_.try_emplace(conf.index, conf).first->second == conf, node.id(),
            "different configurations at one index");
  }
}

Index Checker::committed_on(MemoryStorage& disk) const {
  Index last = std::min(must(disk.last_index()), committed());
  while (last >= must(disk.first_index()) && must(disk.term(last)) != history_[last].term) --last;
  return last;
}

void Checker::forget_after(Index kept) {
  history_.resize(kept + 1);
  answered_ = std::min(answered_, kept);
  kept_ = std::min(kept_, kept);
}

void Checker::saw_commit(NodeId member, Index index, Term term) {
  if (index > committed()) {
    uint64_t digest = digest_after(history_.back().digest, written_.at({index, term}).entry);
    history_.push_back({term, digest, highest_term_});
  }
  require(history_[index].term == term, member, "a committed entry was lost");
}

void Checker::saw_leader(const RawNode& node, MemoryStorage& disk) {
  auto [leader, elected_now] = leaders_.try_emplace(node.term(), node.id());
  require(leader->second == node.id(), node.id(), "two leaders in one term");
  if (!elected_now) return;
  Index needed = committed();
  while (needed > 0 && history_[needed].known_in >= node.term()) --needed;
  require(needed < *disk.first_index() || disk.term(needed).value_or(0) == history_[needed].term,
          node.id(), "a committed entry was lost");
}

void Checker::saw_state(NodeId member, Index applied, uint64_t digest) {
  require(applied <= committed() && history_[applied].digest == digest, member,
          "applied another history than the committed one");
}

}  // namespace kelbrant::raft::core
