#include "raft/core/testing/scripted.h"

#include <utility>

namespace kelbrant::raft::core {
namespace {

template <typename T>
void add_all(std::vector<T>& to, const std::vector<T>& more) {
  to.insert(to.end(), more.begin(), more.end());
}

}  // namespace

Group::Group(size_t size, size_t founders, const Config& config) : Cluster(size, founders, config) {
  node(0).campaign();
  settle();
  EXPECT_EQ(leader(), 0);
}

Group::~Group() { EXPECT_EQ(checker().violation(), ""); }

Index Group::write(NodeId leader) {
  Index index = must(propose(leader));
  settle();
  return index;
}

Index Group::change(NodeId leader, std::vector<Change> changes) {
  Index index = must(node(leader).propose_change(std::move(changes)));
  settle();
  return index;
}

Entry change_at(Index index, ConfChange change) {
  return {
      .term = 1, .index = index, .change = std::make_shared<const ConfChange>(std::move(change))};
}

std::vector<Entry> entries_from(Index first, std::initializer_list<Term> terms) {
  std::vector<Entry> entries;
  for (Term term : terms) entries.push_back({.term = term, .index = first++});
  return entries;
}

Solo::Solo(std::initializer_list<Term> terms, Index commit, const Config& config)
    : config(config), node(must(RawNode::create(config, storage))) {
  storage.append(entries_from(1, terms));
  storage.set_hard_state({.term = must(storage.term(terms.size())), .commit = commit});
  restart();
}

void Solo::restart() { node = must(RawNode::create(config, storage)); }

std::vector<Message> Solo::drain() {
  std::vector<Message> sent;
  while (node.has_ready()) {
    Ready ready = must(node.ready());
    if (ready.snapshot) storage.install(*ready.snapshot);
    storage.append(ready.entries);
    if (ready.must_sync) storage.set_hard_state(*ready.hard_state);
    LightReady light = must(node.advance_append());
    for (auto* some : {&ready.early_messages, &ready.late_messages, &light.messages}) {
      add_all(sent, *some);
    }
    add_all(handed_out, ready.committed_entries);
    add_all(handed_out, light.committed_entries);
    add_all(read_states, ready.read_states);
  }
  return sent;
}

Result<> Solo::step(Message message) {
  if (message.from == 0) message.from = 1;
  if (message.term == 0) message.term = node.term();
  const bool is_vote =
      message.type == MessageType::kPreVoteReply || message.type == MessageType::kVoteReply;
  if (is_vote && message.index == 0 && !message.reject) {
    message.index = node.last_index();
    message.log_term = must(storage.term(message.index));
  }
  return node.step(std::move(message));
}

std::vector<Message> Solo::answer(Message message) {
  EXPECT_OK(step(std::move(message)));
  return drain();
}

void Solo::win() {
  node.campaign();
  answer({.type = MessageType::kPreVoteReply, .term = node.term() + 1});
  answer({.type = MessageType::kVoteReply});
  EXPECT_EQ(node.role(), Role::kLeader);
}

std::vector<Term> Solo::stored_terms() {
  std::vector<Term> terms;
  for (Index i = must(storage.first_index()); i <= must(storage.last_index()); ++i) {
    terms.push_back(must(storage.term(i)));
  }
  return terms;
}

}  // namespace kelbrant::raft::core
