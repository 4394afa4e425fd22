#include "raft/codec.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>

#include <fmt/core.h>

#include "raft/pb/log.h"
#include "wire/codec.h"
#include "wire/pb/raft.h"

namespace kelbrant::raft {
namespace {

// The library's enumerations have the schema's numbers.
template <typename To, typename From>
To same_number(From value) {
  return static_cast<To>(std::to_underlying(value));
}

template <typename To, typename From>
Outcome<To> known(From value, std::string_view what) {
  if (wire::is_known(value)) return same_number<To>(value);
  return fail(Failure{fmt::format("unknown {} {}", what, std::to_underlying(value))});
}

Bytes to_record(const std::optional<core::Context>& context) {
  return context ? Bytes(as_view(*context)) : Bytes();
}

Outcome<std::optional<core::Context>> parse_context(ByteView bytes) {
  if (bytes.empty()) return std::nullopt;
  core::Context context;
  if (bytes.size() != context.size()) return fail(Failure{"request context is not 16 bytes"});
  std::memcpy(context.data(), bytes.data(), context.size());
  return context;
}

raftlog::HardState to_record(const core::HardState& state) {
  return {.term = state.term, .vote = state.vote, .commit = state.commit, .doubt = state.doubt};
}

core::HardState from_record(raftlog::HardState record) {
  return {.term = record.term, .vote = record.vote, .commit = record.commit, .doubt = record.doubt};
}

raftlog::ConfState to_record(const core::ConfState& conf) {
  return {.voters = conf.voters,
          .learners = conf.learners,
          .voters_outgoing = conf.voters_outgoing,
          .learners_next = conf.learners_next,
          .auto_leave = conf.joint(),
          .index = conf.index,
          .term = conf.term};
}

core::ConfState from_record(raftlog::ConfState record) {
  return {.voters = std::move(record.voters),
          .learners = std::move(record.learners),
          .voters_outgoing = std::move(record.voters_outgoing),
          .learners_next = std::move(record.learners_next),
          .index = record.index,
          .term = record.term};
}

raftlog::SnapshotMetadata to_record(const core::SnapshotMeta& meta) {
  return {.conf_state = to_record(meta.conf), .index = meta.index, .term = meta.term};
}

core::SnapshotMeta from_record(raftlog::SnapshotMetadata record) {
  return {.conf = from_record(record.conf_state.value_or(raftlog::ConfState{})),
          .index = record.index,
          .term = record.term};
}

raftlog::Snapshot to_record(const core::Snapshot& snapshot) {
  return {.data = snapshot.data, .metadata = to_record(snapshot.meta)};
}

core::Snapshot from_record(raftlog::Snapshot record) {
  return {.meta = from_record(record.metadata.value_or(raftlog::SnapshotMetadata{})),
          .data = std::move(record.data)};
}

Bytes encode_change(const core::ConfChange& change) {
  raftlog::ConfChangeV2 record;
  for (const core::Change& one : change.changes) {
    record.changes.push_back(
        {.change_type = same_number<raftlog::ChangeType>(one.kind), .node_id = one.node});
  }
  if (change.founding) record.founding = to_record(*change.founding);
  return wire::encode(record);
}

Outcome<core::ConfChange> decode_change(raftlog::EntryType type, ByteView data) {
  raftlog::ConfChangeV2 record;
  if (type == raftlog::EntryType::kConfChange) {
    record.changes = {
        TRY(in_context("decode ConfChange", wire::decode<raftlog::ConfChange>(data)))};
  } else {
    record = TRY(in_context("decode ConfChangeV2", wire::decode<raftlog::ConfChangeV2>(data)));
  }
  core::ConfChange change;
  for (const raftlog::ConfChange& one : record.changes) {
    const auto kind = TRY(known<core::ChangeKind>(one.change_type, "change type"));
    change.changes.push_back({kind, one.node_id});
  }
  if (record.founding) change.founding = from_record(std::move(*record.founding));
  return change;
}

raftlog::Entry to_record(const core::Entry& entry) {
  return {
      .entry_type = entry.change ? raftlog::EntryType::kConfChangeV2 : raftlog::EntryType::kNormal,
      .term = entry.term,
      .index = entry.index,
      .data = entry.change ? encode_change(*entry.change) : Bytes(entry.command()),
      .context = to_record(entry.context)};
}

Outcome<core::Entry> from_record(raftlog::Entry record) {
  core::Entry entry{.term = record.term, .index = record.index};
  entry.context = TRY(parse_context(record.context));
  const auto type = TRY(known<raftlog::EntryType>(record.entry_type, "entry type"));
  if (type != raftlog::EntryType::kNormal) {
    auto change = TRY(decode_change(type, record.data));
    entry.change = std::make_shared<const core::ConfChange>(std::move(change));
  } else if (!record.data.empty()) {
    entry.data = std::make_shared<const Bytes>(std::move(record.data));
  }
  return entry;
}

raftlog::Entry to_record(const LogRow& row) {
  raftlog::Entry record = to_record(row.entry);
  record.log_size = row.log_size;
  return record;
}

raftlog::Message to_record(const core::Message& message) {
  raftlog::Message record{.msg_type = same_number<raftlog::MessageType>(message.type),
                          .from = message.from,
                          .to = message.to,
                          .term = message.term,
                          .index = message.index,
                          .log_term = message.log_term,
                          .commit = message.commit,
                          .commit_term = message.commit_term,
                          .hint = message.hint,
                          .round = message.round,
                          .reject = message.reject,
                          .transfer = message.transfer,
                          .context = to_record(message.context),
                          .voters = message.voters,
                          .in_doubt = message.in_doubt};
  record.entries.reserve(message.entries.size());
  for (const core::Entry& entry : message.entries) record.entries.push_back(to_record(entry));
  if (message.snapshot) record.snapshot = to_record(*message.snapshot);
  return record;
}

Outcome<core::Message> from_record(raftlog::Message record) {
  core::Message message{.from = record.from,
                        .to = record.to,
                        .term = record.term,
                        .index = record.index,
                        .log_term = record.log_term,
                        .commit = record.commit,
                        .commit_term = record.commit_term,
                        .hint = record.hint,
                        .round = record.round,
                        .reject = record.reject,
                        .transfer = record.transfer,
                        .in_doubt = record.in_doubt,
                        .voters = std::move(record.voters)};
  message.type = TRY(known<core::MessageType>(record.msg_type, "message type"));
  message.context = TRY(parse_context(record.context));
  message.entries.reserve(record.entries.size());
  for (raftlog::Entry& entry : record.entries) {
    message.entries.push_back(TRY(from_record(std::move(entry))));
  }
  if (record.snapshot) {
    message.snapshot =
        std::make_shared<const core::Snapshot>(from_record(std::move(*record.snapshot)));
  }
  return message;
}

}  // namespace

Bytes encode(const core::Message& message) { return wire::encode(to_record(message)); }
Bytes encode(const core::Entry& entry) { return wire::encode(to_record(entry)); }
Bytes encode(const LogRow& row) { return wire::encode(to_record(row)); }
Bytes encode(const core::HardState& state) { return wire::encode(to_record(state)); }
Bytes encode(const core::ConfState& conf) { return wire::encode(to_record(conf)); }
Bytes encode(const core::SnapshotMeta& meta) { return wire::encode(to_record(meta)); }
Bytes encode(const core::Snapshot& snapshot) { return wire::encode(to_record(snapshot)); }

Bytes encode_membership(const core::ConfState& conf) {
  pb::RaftMembership record{.log_id = pb::StoredLogId{.term = conf.term, .index = conf.index},
                            .configs = {{.node_ids = conf.voters}}};
  if (conf.joint()) record.configs.push_back({.node_ids = conf.voters_outgoing});
  for (const auto* members : {&conf.voters, &conf.learners, &conf.learners_next}) {
    for (const core::NodeId member : *members)
      record.nodes.insert_or_assign(member, pb::BasicNodeMsg());
  }
  return wire::encode(record);
}

Outcome<core::ConfState> decode_membership(ByteView bytes) {
  auto record = wire::decode<pb::RaftMembership>(bytes);
  if (!record) return fail(Failure{record.error().message()});
  core::ConfState conf;
  if (record->log_id) {
    conf.index = record->log_id->index;
    conf.term = record->log_id->term;
  }
  if (!record->configs.empty()) conf.voters = std::move(record->configs[0].node_ids);
  if (record->configs.size() > 1) conf.voters_outgoing = std::move(record->configs[1].node_ids);
  for (const auto& [member, address] : record->nodes) {
    if (std::ranges::count(conf.voters, member) > 0) continue;
    (conf.is_voter(member) ? conf.learners_next : conf.learners).push_back(member);
  }
  return conf;
}

template <typename T>
Outcome<T> decode(ByteView bytes) {
  auto record = wire::decode<decltype(to_record(std::declval<T>()))>(bytes);
  if (!record) return fail(Failure{record.error().message()});
  return from_record(std::move(*record));
}

template <>
Outcome<LogRow> decode(ByteView bytes) {
  auto record = wire::decode<raftlog::Entry>(bytes);
  if (!record) return fail(Failure{record.error().message()});
  const uint64_t log_size = record->log_size;
  return LogRow{TRY(from_record(std::move(*record))), log_size};
}

template Outcome<core::Message> decode(ByteView);
template Outcome<core::Entry> decode(ByteView);
template Outcome<core::HardState> decode(ByteView);
template Outcome<core::ConfState> decode(ByteView);
template Outcome<core::SnapshotMeta> decode(ByteView);
template Outcome<core::Snapshot> decode(ByteView);

}  // namespace kelbrant::raft
