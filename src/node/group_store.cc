#include "node/group_store.h"

#include <atomic>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>

#include <fmt/core.h>

#include "base/env.h"
#include "base/log.h"
#include "graph/apply/marker.h"

namespace kelbrant::node {
namespace {

using raft::in_context;
using raft::Outcome;

std::atomic<uint64_t> made_anew = 0;

constexpr std::string_view kDamaged = ".damaged";
std::string old_store(const std::string& dir) { return dir + std::string(kDamaged); }
std::string refill_path(const std::string& dir) { return dir + ".refill"; }

// Whether another version has to open the store. One without a MANIFEST fails in the same way, but
// is damaged.
bool is_of_another_version(const std::string& dir, const rivize::Error& error) {
  return error.kind() == rivize::Error::Kind::kInvalidDb &&
         std::filesystem::exists(dir + "/MANIFEST");
}

// How far the store has followed the log, if it can tell.
std::optional<raft::LogId> marker_of(const storage::Store& store, raft::GroupId group) {
  const auto id = graph::read_applied_log_id(store, group);
  if (!id) return std::nullopt;
  return raft::LogId{id->index, id->term};
}

// The entry with which the new store has all that the old one had, if there is one.
std::optional<raft::LogId> read_refill(const std::string& dir) {
  const auto stored = FileSystem::real().read_file(refill_path(dir), 64);
  if (!stored) return std::nullopt;
  const std::string_view text = *stored;
  const size_t blank = text.find(' ');
  if (blank == std::string_view::npos) return std::nullopt;
  const auto index = parse_decimal(text.substr(0, blank));
  const auto term = parse_decimal(text.substr(blank + 1));
  if (!index || !term) return std::nullopt;
  return raft::LogId{*index, *term};
}

Outcome<> write_refill(const std::string& dir, std::optional<raft::LogId> end) {
  const std::string path = refill_path(dir);
  const std::string text = end ? fmt::format("{} {}", end->index, end->term) : "unknown";
  return in_context("write " + path, FileSystem::real().replace_file(path, path + ".tmp", text));
}

Outcome<> keep(const std::string& store, const std::string& dir) {
  std::string kept;
  for (int number = 1; kept.empty() || std::filesystem::exists(kept); ++number) {
    kept = fmt::format("{}.kept-{}", dir, number);
  }
  TRY(in_context("keep " + store, FileSystem::real().rename(store, kept)));
  log_line("{} is damaged, and may have what {} and its log lack: it stays until you delete it",
           kept, dir);
  return {};
}

std::error_code discard(const std::string& store) {
  std::error_code failure;
  // Without a MANIFEST, no half of it can pass for a store.
  std::filesystem::remove(store + "/MANIFEST", failure);
  if (!failure) std::filesystem::remove_all(store, failure);
  return failure;
}

Outcome<> set_aside(const std::string& dir) {
  std::error_code failure;
  if (std::filesystem::exists(old_store(dir))) {
    failure = discard(dir);  // it had not caught up
  } else {
    std::filesystem::rename(dir, old_store(dir), failure);
  }
  // With the same permissions.
  if (!failure) std::filesystem::create_directory(dir, old_store(dir), failure);
  if (failure) return fail(raft::Failure{fmt::format("set aside {}: {}", dir, failure.message())});
  ++made_anew;
  return in_context("set aside " + dir, FileSystem::real().sync_dir(parent_dir(dir)));
}

Outcome<> check_nothing_is_set_aside(const std::string& raft_dir) {
  const std::string old = old_store(raft_dir);
  if (std::filesystem::exists(old)) {
    return fail(raft::Failure{fmt::format(
        "{} is damaged, and {} still has what was damaged before: look at the disk, then delete it",
        raft_dir, old)});
  }
  const auto names =
      TRY(in_context("set aside " + raft_dir, FileSystem::real().list(parent_dir(raft_dir))));
  for (const std::string& name : names) {
    if (!name.ends_with(kDamaged)) continue;
    return fail(raft::Failure{
        fmt::format("{} is damaged, and {} was not made anew from it yet: keep both, and restore a "
                    "backup or replace this node",
                    raft_dir, name.substr(0, name.size() - kDamaged.size()))});
  }
  return {};
}

}  // namespace

std::string raft_dir(const std::string& data_dir) { return data_dir + "/dod-raft"; }

Outcome<std::unique_ptr<File>> lock_logs(const std::string& raft_dir) {
  const std::string context = "lock " + raft_dir;
  auto lock =
      TRY(in_context(context, FileSystem::real().open(raft_dir + "/LOCK", OpenMode::kUpdate)));
  if (!TRY(in_context(context, lock->try_lock(File::Lock::kExclusive)))) lock.reset();
  return lock;
}

Outcome<> set_aside_damaged_logs(const std::string& raft_dir, const KnownMembers& members) {
  if (!storage::is_damaged(raft_dir)) return {};
  const auto lock = TRY(lock_logs(raft_dir));
  if (!lock) return {};
  const std::string old = old_store(raft_dir);
  if (!members.has_others()) {
    TRY(check_nothing_is_set_aside(raft_dir));
  } else if (const std::error_code failure = discard(old)) {
    return fail(raft::Failure{fmt::format("remove {}: {}", old, failure.message())});
  }
  log_line("{} is damaged and is made anew; {} keeps what was there until you delete it", raft_dir,
           old);
  return set_aside(raft_dir);
}

Outcome<std::shared_ptr<storage::Store>> open_group_store(const raft::ShardHost& host,
                                                          const KnownMembers& members,
                                                          raft::GroupId group,
                                                          const std::string& dir,
                                                          const storage::StoreOptions& options) {
  const std::string opening = "opening the store: " + dir;
  // The log may have lost its end since the last start.
  if (const auto refill = read_refill(dir); refill && std::filesystem::exists(old_store(dir))) {
    const auto restores = host.check_restores(group, refill, members.ids_of(group));
    if (!restores || !*restores) TRY(write_refill(dir, std::nullopt));
  }

  auto store = storage::Store::open(dir, options);
  // What another version has in its log and images may mean something else here.
  const bool is_foreign = !store && is_of_another_version(dir, store.error());
  if (is_foreign || !storage::is_damaged(dir)) return in_context(opening, std::move(store));

  const auto restores = host.check_restores(group, store ? marker_of(**store, group) : std::nullopt,
                                            members.ids_of(group));
  if (!restores) {
    log_line("{} is damaged and cannot be made anew ({}). Calls that need what is lost will fail",
             dir, restores.error().message());
    return in_context(opening, std::move(store));
  }
  if (store) store->reset();
  if (!std::filesystem::exists(old_store(dir))) {
    TRY(write_refill(dir, *restores));
  } else if (!*restores) {
    TRY(keep(dir, dir));
  }
  TRY(set_aside(dir));
  log_line("{} is damaged and is made anew; until that is done, {} keeps what was there", dir,
           old_store(dir));
  return in_context(opening, storage::Store::open(dir, options));
}

void retire_old_store(const std::string& dir, raft::Index applied) {
  const std::string old = old_store(dir);
  if (!std::filesystem::exists(old)) return;
  const auto refill = read_refill(dir);
  if (refill && applied < refill->index) return;
  if (!refill) {
    if (!keep(old, dir)) return;  // the next time, perhaps
  } else {
    if (discard(old)) return;
    log_line("{} is whole again; {} is removed", dir, old);
  }
  (void)FileSystem::real().remove(refill_path(dir));
}

uint64_t stores_made_anew() { return made_anew; }

}  // namespace kelbrant::node
