#include "pack/installed/reconciler.h"

#include <utility>

namespace kelbrant::pack {
namespace {

using Code = pb::PackErrorCode;
using State = pb::PackState;

bool is_unfinished(State state) { return state == State::kStaging || state == State::kInstalling; }

// Whether the shard had no room for the pack's names. It gets none back, so only somebody who has
// reason to hope tries again.
bool lacks_room(const pb::InstalledPack& pack) {
  return pack.state == State::kFailed && pack.error_code == name_of(Code::kLimitExceeded);
}

bool needs_work(const pb::InstalledPack& pack) {
  return is_unfinished(pack.state) || pack.state == State::kDeleting ||
         (pack.state == State::kFailed && !lacks_room(pack));
}

// Whether the failure is transient: the node was too busy, or could not write or read.
bool is_passing(Code code) {
  return code == Code::kLimitExceeded || code == Code::kInstallIncomplete;
}

}  // namespace

PackReconciler::PackReconciler(std::shared_ptr<PackInstaller> installer,
                               std::shared_ptr<const PackRemover> remover, ReconcilerConfig config)
    : installer_(std::move(installer)),
      remover_(std::move(remover)),
      config_(config),
      walk_(installer_->catalog(), installer_->staging().dir(), installer_->staging().files()) {}

InstallResult<> PackReconciler::run_once(const std::stop_token& stop) {
  const auto packs = TRY(walk_.next_page(config_.page_size));
  for (const pb::InstalledPack& pack : packs) {
    if (stop.stop_requested()) return {};
    const bool has_work = needs_work(pack);
    // Packs that need nothing are skipped together, with one write of the checkpoint.
    if (has_work || &pack == &packs.back()) TRY(walk_.advance_before_action(pack.pack_cid));
    if (has_work) TRY(act(pack, stop));
  }
  return remove_needless_files();
}

InstallResult<> PackReconciler::act(const pb::InstalledPack& pack, const std::stop_token& stop) {
  if (!installer_->coordinator().route_exact_shard(pack.content_shard)) return {};
  if (pack.state != State::kDeleting) return finish_install(pack, stop);
  if (!TRY(installer_->catalog().groups_with_mount(pack.pack_cid)).empty()) return {};
  return remover_->cleanup(pack);
}

InstallResult<> PackReconciler::finish_install(const pb::InstalledPack& pack,
                                               const std::stop_token& stop) {
  const auto resumed = installer_->resume(pack.pack_cid, stop);
  // A status means that another node leads the shard by now.
  if (resumed || resumed.error().status() || stop.stop_requested()) return {};
  return settle(pack, resumed.error().code());
}

InstallResult<> PackReconciler::settle(const pb::InstalledPack& pack, Code why) {
  // The lease keeps new installs of the pack away. If one is running, leave the pack to it.
  const auto lease = installer_->leases().acquire(pack.pack_cid);
  if (!lease) return {};
  const PackCatalog& catalog = installer_->catalog();
  const auto row = TRY(catalog.read_descriptor(pack.pack_cid));
  if (!row) return fail(Code::kInstallIncomplete);
  const bool is_late = is_past_grace(row->installed_at_us);
  if (is_unfinished(row->state)) {
    // A failed install can be removed, but also still be resumed.
    if (!is_passing(why)) return catalog.fail(*row, why);
    return is_late ? catalog.fail(*row, Code::kInstallIncomplete) : InstallResult<>();
  }
  const bool has_failed_twice = row->state == State::kFailed && pack.state == State::kFailed;
  if (!has_failed_twice || is_passing(why) || !is_late) return {};
  return remover_->cleanup(*row);
}

InstallResult<> PackReconciler::remove_needless_files() {
  const StagingStore& staging = installer_->staging();
  const auto files = staging.list_persisted();
  if (!files) return fail(Code::kInstallIncomplete);
  for (const StagingStore::Persisted& file : *files) {
    const auto is_needless = [&]() -> InstallResult<bool> {
      const auto row = TRY(installer_->catalog().read_descriptor(file.pack_cid));
      if (!row) return is_past_grace(file.modified_ns / 1'000);
      return row->state == State::kReady || row->state == State::kTombstoned || lacks_room(*row);
    };
    // First check without the lease, which would make a concurrent upload of the pack fail.
    if (!TRY(is_needless())) continue;
    const auto lease = installer_->leases().acquire(file.pack_cid);
    if (lease && TRY(is_needless())) staging.remove_persisted(file.pack_cid);
  }
  return {};
}

bool PackReconciler::is_past_grace(int64_t time_us) const {
  return config_.clock->now_us() - time_us >= config_.cleanup_grace.count();
}

}  // namespace kelbrant::pack
