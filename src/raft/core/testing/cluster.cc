#include "raft/core/testing/cluster.h"

#include <algorithm>
#include <numeric>
#include <ranges>
#include <utility>

#include "base/testing/test.h"

namespace kelbrant::raft::core {

Cluster::Cluster(size_t size, size_t founders, const Config& config, Sabotage sabotage) {
  for (NodeId id = 0; id < size; ++id) {
    std::vector<NodeId> peers(id < founders ? founders : size);
    std::iota(peers.begin(), peers.end(), 0);
    Config own = config;
    own.id = id;
    own.seed += id;
    members_.emplace_back(own, std::move(peers), sabotage, checker_, network_);
  }
}

void Cluster::isolate(NodeId id) {
  lose([id](const Message& message) { return message.from == id || message.to == id; });
}

void Cluster::deliver(Message message) {
  if (is_lost_ && is_lost_(message)) return;
  SimMember& receiver = members_[message.to];
  receiver.receive(std::move(message));
}

void Cluster::settle() {
  constexpr int kMostRounds = 100'000;
  for (int round = 0; checker_.violation().empty(); ++round) {
    bool busy = !network_.empty();
    for (Message& message : std::exchange(network_, {})) deliver(std::move(message));
    for (NodeId id = 0; id < size(); ++id) {
      SimMember& member = members_[id];
      bool stepped = member.drive() || member.apply() || member.confirm();
      checker_.require(!stepped || round < kMostRounds, id, "never comes to rest");
      busy |= stepped;
    }
    if (!busy) return;
  }
}

void Cluster::run(uint64_t ticks) {
  for (; ticks > 0; --ticks) {
    for (SimMember& member : members_) {
      if (member.idle()) member.tick();
    }
    settle();
  }
}

void Cluster::forgive_losses() {
  const Index known = std::ranges::max(members_ | std::views::transform(&SimMember::known_commit));
  const auto end_of_log = [&](SimMember& member) {
    const Index last = must(member.disk().last_index());
    const Index sound = checker_.committed_on(member.disk());
    const Index end = sound < std::min(known, last) ? sound : last;
    return std::pair(must(member.disk().term(end)), end);
  };
  const auto newest = std::ranges::max_element(members_, {}, end_of_log);
  const Index kept = checker_.committed_on(newest->disk());
  checker_.require(kept >= known, newest - members_.begin(), "no log has what is known");
  if (kept == checker_.committed()) return;

  // Another log may still have more. It is given up only because its rival may have been committed
  // in its place: a majority has that one, or may have lost it.
  const auto has_next = [&](SimMember& member) {
    return checker_.committed_on(member.disk()) > kept;
  };
  const Term rival = newest->disk().term(kept + 1).value_or(0);
  const auto may_have_had_rival = [&](SimMember& member) {
    return member.disk().is_in_doubt() || member.disk().term(kept + 1).value_or(0) == rival;
  };
  const size_t rivals = std::ranges::count_if(members_, may_have_had_rival);
  checker_.require(std::ranges::none_of(members_, has_next) || rivals > members_.size() / 2,
                   newest - members_.begin(), "no other entry can have been committed");

  checker_.forget_after(kept);
  network_.clear();
  for (SimMember& member : members_) {
    if (member.up()) member.restart();
  }
}

std::optional<NodeId> Cluster::leader() {
  std::optional<NodeId> found;
  for (NodeId id = 0; id < size(); ++id) {
    if (!members_[id].up() || node(id).role() != Role::kLeader) continue;
    if (!found || node(id).term() > node(*found).term()) found = id;
  }
  return found;
}

Context Cluster::fresh_context() {
  Context context{};
  store_be(context.data(), ++requests_);
  return context;
}

Result<Index> Cluster::propose(NodeId id, size_t padding) {
  const Context context = fresh_context();
  return node(id).propose(Bytes(as_view(context)) + Bytes(padding, '.'), context);
}

}  // namespace kelbrant::raft::core
