#include "node/first_start.h"

#include <algorithm>
#include <filesystem>
#include <string_view>
#include <system_error>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/env.h"
#include "base/files/file.h"
#include "base/text/text.h"
#include "base/threads/mutex.h"
#include "node/group_store.h"

namespace kelbrant::node {
namespace {

using raft::Failure;
using raft::in_context;
using raft::Outcome;

constexpr std::string_view kFirstStart = "starting for the first time";
constexpr std::string_view kLostDisk = "has lost its disk";

Outcome<> write_owner(const std::string& dir, uint64_t id, std::string_view remark = {}) {
  const std::string path = dir + "/node-id";
  const std::string text = fmt::format("{}{}{}\n", id, remark.empty() ? "" : " ", remark);
  return in_context("write " + path, FileSystem::real().replace_file(path, path + ".tmp", text));
}

// The directories of all stores that are there.
Outcome<std::vector<std::string>> stores_in(const std::string& dir) {
  std::vector<std::string> names = TRY(in_context("list " + dir, FileSystem::real().list(dir)));
  std::erase_if(names, [](std::string_view name) {
    const bool is_shard = name.starts_with("data-") && !name.contains('.');
    return name != "dod-raft" && name != "meta" && !is_shard;
  });
  for (std::string& name : names) name = dir + '/' + name;
  return names;
}

bool is_filled(const std::string& store) {
  const auto found = FileSystem::real().stat(store + "/MANIFEST");
  return found || !found.error().is_not_found();
}

// The directories themselves stay, as they may be links or the roots of other disks.
Outcome<> clear_stores(const std::string& dir) {
  for (const std::string& store : TRY(stores_in(dir))) {
    for (const std::string& name :
         TRY(in_context("list " + store, FileSystem::real().list(store)))) {
      if (name == "LOCK") continue;
      std::error_code failure;
      std::filesystem::remove_all(store + '/' + name, failure);
      if (failure) return fail(Failure{fmt::format("clear {}: {}", store, failure.message())});
    }
  }
  (void)FileSystem::real().remove(dir + "/members");
  return {};
}

Failure lost_disk(const std::string& dir, uint64_t id) {
  return {fmt::format(
      "other nodes know this one as node {} of their cluster, but {} is new. If its disk is not "
      "mounted, mount it. If it is lost, add --node-id {} and all members in --peers, and the "
      "others send what it had. If this is to be a cluster of its own, have them let node {} go, "
      "and delete {}",
      id, dir, id, id, dir)};
}

// What is known of the node, if the directory is its own.
Outcome<Past> read_owner(const std::string& dir, uint64_t id) {
  const std::string path = dir + "/node-id";
  IoResult<Bytes> stored = FileSystem::real().read_file(path, 64);
  if (!stored && stored.error().is_not_found()) stored = Bytes();
  const Bytes content = TRY(in_context("read " + path, std::move(stored)));
  const std::string_view text = trim_white_space(content);
  const std::string_view owner = text.substr(0, text.find(' '));
  if (!parse_decimal(owner)) {
    // The file is older than any store. If only it is lost or damaged, others count on the node.
    const bool is_new = std::ranges::none_of(TRY(stores_in(dir)), is_filled);
    TRY(write_owner(dir, id, is_new ? kFirstStart : ""));
    return is_new ? Past::kNone : Past::kKnown;
  }
  if (owner != std::to_string(id)) {
    return fail(Failure{fmt::format("{} belongs to node {}, and this is node {}", dir, owner, id)});
  }
  return text.ends_with(kFirstStart) ? Past::kNone
         : text.ends_with(kLostDisk) ? Past::kLost
                                     : Past::kKnown;
}

}  // namespace

Outcome<Past> begin_start(const std::string& dir, uint64_t id, bool has_peers) {
  const auto lock = TRY(lock_logs(raft_dir(dir)));
  if (!lock) return Past::kKnown;
  const Past past = TRY(read_owner(dir, id));
  if (past == Past::kLost && !has_peers) return fail(lost_disk(dir, id));
  if (past != Past::kKnown) TRY(clear_stores(dir));
  return past;
}

Outcome<> end_first_start(const std::string& dir, uint64_t id) {
  static Mutex one_at_a_time;
  const MutexLock lock(one_at_a_time);
  return write_owner(dir, id);
}

Outcome<> await_greeting(const std::string& dir, uint64_t id,
                         const raft::RaftTransportService& service,
                         std::chrono::milliseconds patience) {
  constexpr std::chrono::milliseconds kNap(5);
  // Counts its own naps: on a machine that is too busy to greet or to be greeted, they take longer.
  for (auto waited = 0 * kNap; waited < patience; waited += kNap) {
    if (service.is_taken_for_member()) {
      TRY(write_owner(dir, id, kLostDisk));
      return fail(lost_disk(dir, id));
    }
    std::this_thread::sleep_for(kNap);
  }
  return end_first_start(dir, id);
}

}  // namespace kelbrant::node
