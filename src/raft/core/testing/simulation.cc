#include "raft/core/testing/simulation.h"

#include <algorithm>
#include <array>
#include <deque>
#include <optional>
#include <utility>
#include <vector>

#include "base/random.h"
#include "base/testing/test.h"
#include "raft/core/log.h"
#include "raft/core/membership.h"
#include "raft/core/testing/cluster.h"

namespace kelbrant::raft::core {
namespace {

constexpr int kPhases = 20;
constexpr int kStepsPerPhase = 1500;
constexpr int kTicksToRecover = 1000;

// Small limits, so that short logs run into them.
Config random_config(Random& random) {
  Config config = kQuickConfig;
  config.seed = random.next();
  config.lease_ticks = config.election_min_ticks = random.between(3, 11);
  config.max_append_bytes = random.one_in(2) ? 0 : random.below(2000);
  config.max_unapplied_bytes = random.below(2000);
  config.max_inflight_appends = random.between(1, 9);
  config.max_inflight_bytes = random.between(1, 2000);
  return config;
}

class Simulation {
 public:
  Simulation(const Scenario& scenario, uint64_t seed, Tally& tally)
      : random_(seed),
        cluster_(scenario.members, scenario.founders, random_config(random_), scenario.sabotage),
        tally_(tally),
        quirks_(scenario.members),
        resigned_(scenario.members),
        is_new_(scenario.members),
        many_damages_(scenario.many_damages),
        has_wipes_(scenario.founders == scenario.members && random_.one_in(2)) {}

  std::string run() {
    for (int phase = 0; phase < kPhases; ++phase) {
      change_weather();
      for (int step = 0; step < kStepsPerPhase && sound(); ++step) take_step();
    }
    if (sound()) limp();
    if (sound()) recover();
    tally_.commits += cluster_.checker().committed();
    for (NodeId id = 0; id < cluster_.size(); ++id) {
      tally_.reads += cluster_[id].reads_served();
      tally_.reads_at_once += cluster_[id].reads_at_once();
      tally_.snapshots += cluster_[id].snapshots_installed();
    }
    return cluster_.checker().violation();
  }

 private:
  struct Event {
    void (Simulation::*happen)(NodeId);
    uint64_t weight;
    bool optional;  // a phase may leave it out, or have much more of it
  };
  // The faults of one member during a phase.
  struct Quirks {
    bool slow_driver;
    bool slow_apply;
    bool crash_loop;
    bool stalled;  // as if its disk never answered
  };

  bool sound() { return cluster_.checker().violation().empty(); }
  NodeId anyone() { return random_.below(cluster_.size()); }

  // Faults hide each other when all are always on, so each phase draws its own mixture.
  void change_weather() {
    events_ = {
        {&Simulation::drive, 2000, false}, {&Simulation::deliver, 700, false},
        {&Simulation::apply, 600, false},  {&Simulation::tick, 150, false},
        {&Simulation::revive, 60, false},  {&Simulation::propose, 30, true},
        {&Simulation::read, 20, true},     {&Simulation::read_at_once, 60, true},
        {&Simulation::transfer, 2, true},  {&Simulation::campaign, 10, true},
        {&Simulation::compact, 4, true},   {&Simulation::drop, 10, true},
        {&Simulation::repeat, 10, true},   {&Simulation::delay, 10, true},
        {&Simulation::release, 10, true},  {&Simulation::split, 2, true},
        {&Simulation::kill, 2, true},      {&Simulation::resign, 1, true},
        {&Simulation::depose, 3, true},
    };
    if (many_damages_) {
      events_.push_back({&Simulation::damage_many, 1, true});
    } else {
      if (has_damage_) events_.push_back({&Simulation::damage_one, 1, true});
      events_.push_back({&Simulation::lose_tail, 3, true});
      if (!has_wipes_) events_.push_back({&Simulation::change_members, 15, true});
    }
    total_weight_ = 0;
    for (Event& event : events_) {
      if (event.optional) event.weight *= std::array{0, 0, 1, 1, 5}[random_.below(5)];
      total_weight_ += event.weight;
    }
    for (Quirks& quirks : quirks_)
      quirks = {random_.one_in(8), random_.one_in(5), random_.one_in(6), random_.one_in(10)};
    short_reigns_ = random_.one_in(5);
    cluster_.heal();
    if (random_.one_in(3)) split(anyone());
  }

  void take_step() {
    uint64_t draw = random_.below(total_weight_);
    auto event = events_.begin();
    for (; draw >= event->weight; ++event) draw -= event->weight;
    Index committed = cluster_.checker().committed();
    auto leader = cluster_.leader();
    (this->*event->happen)(anyone());
    bool news = cluster_.checker().committed() > committed || cluster_.leader() != leader;
    if (short_reigns_ && news && !random_.one_in(3)) end_reign();
  }

  // Leaders who vanish as soon as they are elected, or have committed, leave the most tangled logs.
  void end_reign() {
    auto leader = cluster_.leader();
    if (!leader) return;
    while (cluster_[*leader].drive()) {
    }
    std::erase_if(cluster_.network(), [&](const Message& m) { return m.from == *leader; });
    cluster_.isolate(*leader);
    depose(*leader);
  }

  void drive(NodeId id) {
    if (quirks_[id].stalled || (quirks_[id].slow_driver && !random_.one_in(10))) return;
    if (quirks_[id].crash_loop && cluster_[id].in_pass() && random_.one_in(5))
      return cluster_[id].restart();
    cluster_[id].drive();
  }

  void apply(NodeId id) {
    if (quirks_[id].slow_apply && !random_.one_in(50)) return;
    random_.one_in(3) ? cluster_[id].confirm() : cluster_[id].apply();
  }

  void tick(NodeId id) {
    if (cluster_[id].idle() && !quirks_[id].stalled) cluster_[id].tick();
  }

  // Mostly the oldest one.
  std::optional<Message> take_from(std::deque<Message>& messages) {
    if (messages.empty()) return std::nullopt;
    auto place = messages.begin() + (random_.one_in(8) ? random_.below(messages.size()) : 0);
    Message message = std::move(*place);
    messages.erase(place);
    return message;
  }

  void deliver(NodeId) {
    if (auto message = take_from(cluster_.network())) cluster_.deliver(std::move(*message));
  }

  void drop(NodeId) {
    auto message = take_from(cluster_.network());
    if (message && cluster_[message->from].idle() && random_.one_in(2)) {
      cluster_.node(message->from).unreachable(message->to);
    }
  }

  void repeat(NodeId) {
    if (!cluster_.network().empty()) delayed_.push_back(cluster_.network().front());
  }

  void delay(NodeId) {
    if (auto message = take_from(cluster_.network())) delayed_.push_back(std::move(*message));
  }

  void release(NodeId) {
    std::ranges::reverse(delayed_);
    if (auto message = take_from(delayed_)) cluster_.deliver(std::move(*message));
  }

  // Cuts off the leader, or one side from the other, or single links in one direction.
  void split(NodeId id) {
    uint64_t bits = random_.next();
    switch (random_.below(4)) {
      case 0:
        return cluster_.isolate(cluster_.leader().value_or(id));
      case 1:
        return cluster_.lose([=](const Message& m) { return (bits >> m.from ^ bits >> m.to) & 1; });
      case 2:
        bits &= random_.next();
        return cluster_.lose([=](const Message& m) { return bits >> (m.from * 8 + m.to) & 1; });
      default:
        return cluster_.heal();
    }
  }

  void kill(NodeId id) { cluster_[id].kill(); }

  // All members forget the leader at once, and campaign against each other.
  void depose(NodeId id) {
    cluster_[cluster_.leader().value_or(id)].restart();
    for (NodeId rival = 0; rival < cluster_.size(); ++rival) campaign(rival);
  }

  void resign(NodeId id) {
    if (!cluster_[id].up()) return;
    cluster_.node(id).resign();
    resigned_[id] = true;
  }

  void revive(NodeId id) {
    if (cluster_[id].up() && !(resigned_[id] && random_.one_in(4))) return;
    cluster_[id].restart();
    resigned_[id] = false;
    // As its host does: nobody else could be elected.
    if (cluster_.node(id).conf_state().is_only_voter(id)) cluster_.node(id).campaign();
  }

  // Forgetting acknowledged entries is safe as long as every quorum still has them.
  void lose_tail(NodeId id) {
    Checker& checker = cluster_.checker();
    const ConfState& conf = checker.newest_conf();
    MemoryStorage& disk = cluster_[id].disk();
    Index last = must(disk.last_index());
    Index floor = std::max(checker.last_change(), must(disk.first_index()));
    auto has_all = [&](NodeId voter) {
      return cluster_[voter].disk().term(last).value_or(0) == must(disk.term(last));
    };
    if (last <= floor || last > checker.committed() || conf.index != checker.last_change() ||
        conf.joint() || conf.voters.size() < 3 || !std::ranges::all_of(conf.voters, has_all)) {
      return;
    }
    cluster_[id].kill();
    cluster_[id].lose_log_after(random_.between(floor, last));
    ++tally_.lost_tails;
  }

  // One member loses something. The others keep a state: without any, a group waits for ever.
  bool hit(NodeId id) {
    SimMember& member = cluster_[id];
    bool has_state_elsewhere = false;
    for (NodeId other = 0; other < cluster_.size(); ++other) {
      has_state_elsewhere |= other != id && cluster_[other].has_state();
    }
    const bool with_state = has_state_elsewhere && random_.one_in(3);
    const uint64_t kind = random_.below(8);
    const uint64_t writes = random_.between(1, random_.one_in(2) ? 3 : SimMember::kMostLostWrites);
    const bool damaged = kind == 0 ? member.lose_disk()
                         : kind == 1 && has_state_elsewhere
                             ? member.lose_machine()
                             : member.lose_writes(writes, with_state);
    if (!damaged) return false;
    ++tally_.damages;
    resigned_[id] = false;
    return true;
  }

  // The next disk fails only when all are sound again, so nothing is lost. A voter that is alone,
  // or is about to be, has no second copy and is spared.
  void damage_one(NodeId id) {
    for (NodeId other = 0; other < cluster_.size(); ++other) {
      MemoryStorage& disk = cluster_[other].disk();
      const bool was_hit = is_new_[other] || must(disk.initial_state()).hard_state.doubt > 0;
      if (was_hit && disk.is_in_doubt()) return;
    }
    const auto is_alone = [&](const ConfState& conf) { return conf.voters == std::vector{id}; };
    if (std::ranges::any_of(confs_of(id), is_alone)) return;
    if (has_wipes_ && random_.one_in(2)) return wipe(id);
    if (hit(id) && random_.one_in(3)) cluster_[id].kill();
  }

  // It takes itself for new. What it has sent, or was sent, does not outlive its connections by
  // that long.
  void wipe(NodeId id) {
    if (!cluster_[id].lose_everything()) return;
    const auto is_its_own = [&](const Message& m) { return m.from == id || m.to == id; };
    std::erase_if(cluster_.network(), is_its_own);
    std::erase_if(delayed_, is_its_own);
    is_new_[id] = true;
    resigned_[id] = false;
    ++tally_.damages;
  }

  // Often several are hit, as by one power cut. What all have lost is forgiven.
  void damage_many(NodeId id) {
    do {
      if (hit(id)) {
        const Index before = cluster_.checker().committed();
        cluster_.forgive_losses();
        if (cluster_.checker().committed() < before) delayed_.clear();
        if (random_.one_in(3)) cluster_[id].kill();
      }
      id = anyone();
    } while (random_.one_in(2));
  }

  // Clients find a leader more often than chance would, and not always the newest.
  std::optional<NodeId> a_leader(NodeId first) {
    for (size_t i = 0; i < cluster_.size(); ++i) {
      NodeId id = (first + i) % cluster_.size();
      if (cluster_[id].idle() && cluster_.node(id).role() == Role::kLeader) return id;
    }
    return std::nullopt;
  }

  void propose(NodeId id) {
    if (auto leader = a_leader(id)) (void)cluster_.propose(*leader, random_.below(200));
  }

  void read(NodeId id) {
    if (random_.one_in(2)) id = a_leader(id).value_or(id);
    if (cluster_[id].idle()) cluster_[id].read(cluster_.fresh_context());
  }

  // Also in the middle of a pass, and by a leader who does not know yet that it is deposed.
  void read_at_once(NodeId) {
    for (NodeId id = 0; id < cluster_.size(); ++id) cluster_[id].read_at_once();
  }

  void change_members(NodeId id) {
    auto leader = a_leader(id);
    if (!leader) return;
    using enum ChangeKind;
    std::vector<Change> changes(random_.one_in(3) ? random_.between(2, 5) : 1);
    for (Change& change : changes) {
      change = {std::array{kAddVoter, kAddVoter, kAddVoter, kAddLearner, kRemove}[random_.below(5)],
                anyone()};
    }
    if (cluster_.node(*leader).propose_change(changes, cluster_.fresh_context())) ++tally_.changes;
  }

  void transfer(NodeId id) {
    if (auto leader = a_leader(id)) cluster_.node(*leader).transfer(anyone());
  }

  void campaign(NodeId id) {
    if (cluster_[id].idle()) cluster_.node(id).campaign();
  }

  void compact(NodeId id) {
    if (cluster_[id].idle()) cluster_[id].compact();
  }

  // Repairs the network, but restarts no killed or resigned member.
  void limp() {
    cluster_.heal();
    if (random_.one_in(2)) kill(cluster_.leader().value_or(anyone()));
    if (random_.one_in(2)) resign(cluster_.leader().value_or(anyone()));
    cluster_.settle();
    for (int tick = 0; tick < kTicksToRecover && sound(); ++tick) {
      cluster_.run(1);
      if (!sound() || !has_to_lead()) return;
      auto leader = cluster_.leader();
      if (!leader || !cluster_.propose(*leader)) continue;
      Index written = cluster_.node(*leader).last_index();
      cluster_.settle();
      if (cluster_.node(*leader).applied() >= written) {
        ++tally_.limps;
        return;
      }
    }
    cluster_.checker().require(false, 0, "a living majority stands still");
  }

  // Its configuration, and those to which its log leads.
  std::vector<ConfState> confs_of(NodeId id) {
    MemoryStorage& disk = cluster_[id].disk();
    std::vector<ConfState> confs{must(disk.initial_state()).conf};
    const Log log = must(Log::open(disk, must(disk.first_index()) - 1));
    while (const Entry* change = log.change_after(confs.back().index)) {
      confs.push_back(must(changed(confs.back(), *change)));
    }
    return confs;
  }

  // The living need a quorum in every configuration that one of them may go by, or come to when it
  // commits, and a voter of them all who has not resigned.
  bool has_to_lead() {
    std::vector<ConfState> confs{cluster_.checker().newest_conf()};
    if (confs[0].index == 0) return false;
    Index least_committed = cluster_.checker().committed();
    for (NodeId id : members_of(confs[0])) {
      if (!cluster_[id].up()) continue;
      std::ranges::move(confs_of(id), std::back_inserter(confs));
      least_committed = std::min(least_committed, cluster_.node(id).committed());
    }
    // A resigned member passes on no snapshot, and nothing to a voter who cannot campaign yet.
    for (NodeId id = 0; id < cluster_.size(); ++id) {
      Index compacted = must(cluster_[id].disk().first_index()) - 1;
      if (resigned_[id] && std::max(compacted, confs[0].index) > least_committed) return false;
    }
    auto is_up = [&](NodeId id) -> uint64_t { return cluster_[id].up(); };
    auto vouches = [&](NodeId id) -> uint64_t {
      return is_up(id) && !cluster_.node(id).is_in_doubt();
    };
    auto has_quorum = [&](const ConfState& conf) {
      return quorum_value(conf, vouches) > 0 || std::ranges::all_of(voters_of(conf), is_up);
    };
    auto may_stand = [&](NodeId id) {
      return cluster_[id].up() && !resigned_[id] &&
             std::ranges::all_of(confs, [&](const ConfState& conf) { return conf.is_voter(id); });
    };
    return std::ranges::all_of(confs, has_quorum) &&
           std::ranges::any_of(confs[0].voters, may_stand);
  }

  // Nobody writes until all have caught up, so that nothing but heartbeats can repair a loss.
  void recover() {
    cluster_.heal();
    for (NodeId id = 0; id < cluster_.size(); ++id) {
      if (!cluster_[id].up() || resigned_[id]) cluster_[id].restart();
    }
    for (int tick = 0; tick < kTicksToRecover && sound(); ++tick) {
      cluster_.run(1);
      auto leader = cluster_.leader();
      if (sound() && leader && caught_up_with(*leader) && serves_clients(*leader)) return;
    }
    cluster_.checker().require(false, cluster_.leader().value_or(0), "the group stands still");
  }

  bool caught_up_with(NodeId leader) {
    const ConfState& conf = cluster_.node(leader).conf_state();
    return !conf.joint() && std::ranges::all_of(members_of(conf), [&](NodeId id) {
      return cluster_.node(id).applied() == cluster_.node(leader).last_index() &&
             cluster_.node(id).conf_state() == conf && !cluster_[id].has_waiting_reads() &&
             cluster_[id].digest() == cluster_[leader].digest();
    });
  }

  bool serves_clients(NodeId leader) {
    if (!cluster_.propose(leader)) return false;
    cluster_.settle();
    auto serves_read = [&](NodeId id) {
      if (!sound()) return false;  // a violation stops the members in mid-pass
      uint64_t served = cluster_[id].reads_served();
      cluster_[id].read(cluster_.fresh_context());
      cluster_.settle();
      return cluster_[id].reads_served() > served;
    };
    return caught_up_with(leader) &&
           std::ranges::all_of(members_of(cluster_.node(leader).conf_state()), serves_read);
  }

  Random random_;
  Cluster cluster_;
  Tally& tally_;
  std::vector<Event> events_;
  uint64_t total_weight_ = 0;
  std::deque<Message> delayed_;
  std::vector<Quirks> quirks_;
  std::vector<bool> resigned_;
  std::vector<bool> is_new_;  // as it has lost everything
  const bool many_damages_;
  const bool has_wipes_;                       // in place of membership changes
  const bool has_damage_ = random_.one_in(2);  // a damaged disk hides other faults
  bool short_reigns_ = false;
};

}  // namespace

std::string simulate(const Scenario& scenario, uint64_t seed, Tally& tally) {
  return Simulation(scenario, seed, tally).run();
}

}  // namespace kelbrant::raft::core
