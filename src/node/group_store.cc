#include "node/group_store.h"

#include <atomic>
#include <filesystem>
#include <string_view>
#include <system_error>
#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "graph/apply/marker.h"

namespace kelbrant::node {
namespace {

using raft::in_context;
using raft::Outcome;

std::atomic<uint64_t> made_anew = 0;

constexpr std::string_view kDamaged = ".damaged";
std::string old_store(const std::string& dir) { return dir + std::string(kDamaged); }

// How far the store has followed the log; 0 if it cannot tell.
raft::Index marker_of(const storage::Store& store, raft::GroupId group) {
  const auto id = graph::read_applied_log_id(store, group);
  return id ? id->index : 0;
}

Outcome<> set_aside(const std::string& dir) {
  std::error_code failure;
  if (std::filesystem::exists(old_store(dir))) {
    // It had not caught up. Without a MANIFEST, no half of it can pass for a store.
    std::filesystem::remove(dir + "/MANIFEST", failure);
    if (!failure) std::filesystem::remove_all(dir, failure);
  } else {
    std::filesystem::rename(dir, old_store(dir), failure);
  }
  // With the same permissions.
  if (!failure) std::filesystem::create_directory(dir, old_store(dir), failure);
  if (failure) return fail(raft::Failure{fmt::format("set aside {}: {}", dir, failure.message())});
  ++made_anew;
  return in_context("set aside " + dir, FileSystem::real().sync_dir(parent_dir(dir)));
}

}  // namespace

std::string raft_dir(const std::string& data_dir) { return data_dir + "/dod-raft"; }

Outcome<> set_aside_damaged_logs(const std::string& raft_dir) {
  if (!storage::is_damaged(raft_dir)) return {};
  const std::string context = "set aside " + raft_dir;
  // If another process still has it open, this one learns so when it tries to open it.
  const auto lock =
      TRY(in_context(context, FileSystem::real().open(raft_dir + "/LOCK", OpenMode::kUpdate)));
  if (!TRY(in_context(context, lock->try_lock(File::Lock::kExclusive)))) return {};

  const std::string old = old_store(raft_dir);
  if (std::filesystem::exists(old)) {
    return fail(raft::Failure{fmt::format(
        "{} is damaged, and {} still has what was damaged before: look at the disk, then delete it",
        raft_dir, old)});
  }
  const auto names = TRY(in_context(context, FileSystem::real().list(parent_dir(raft_dir))));
  for (const std::string& name : names) {
    if (!name.ends_with(kDamaged)) continue;
    return fail(raft::Failure{
        fmt::format("{} is damaged, and {} was not made anew from it yet: keep both, and restore a "
                    "backup or replace this node",
                    raft_dir, name.substr(0, name.size() - kDamaged.size()))});
  }
  log_line("{} is damaged and is made anew; {} keeps what was there until you delete it", raft_dir,
           old);
  return set_aside(raft_dir);
}

Outcome<std::shared_ptr<storage::Store>> open_group_store(const raft::ShardHost& host,
                                                          raft::GroupId group,
                                                          const std::string& dir,
                                                          const storage::StoreOptions& options) {
  const std::string opening = "opening the store: " + dir;
  auto store = storage::Store::open(dir, options);
  if (!storage::is_damaged(dir)) return in_context(opening, std::move(store));

  const raft::Index marker = store ? marker_of(**store, group) : 0;
  if (const auto restores = host.check_restores(group, marker); !restores) {
    log_line("{} is damaged and cannot be made anew ({}). Calls that need what is lost will fail",
             dir, restores.error().message());
    return in_context(opening, std::move(store));
  }
  if (store) store->reset();
  TRY(set_aside(dir));
  log_line("{} is damaged and is made anew; until that is done, {} keeps what was there", dir,
           old_store(dir));
  return in_context(opening, storage::Store::open(dir, options));
}

void remove_old_store(const std::string& dir) {
  std::error_code failure;
  if (std::filesystem::remove_all(old_store(dir), failure) > 0 && !failure) {
    log_line("{} is whole again; {} is removed", dir, old_store(dir));
  }
}

uint64_t stores_made_anew() { return made_anew; }

}  // namespace kelbrant::node
