// Finishes installs and removals that crashes and elections have interrupted. Every node walks the
// whole catalog, and takes care of the packs whose shards it leads.
//
// A removed pack can never be installed again, so an install that may still succeed is not removed.

#pragma once

#include <chrono>
#include <cstddef>
#include <memory>
#include <stop_token>

#include "base/clock.h"
#include "pack/fault.h"
#include "pack/install/installer.h"
#include "pack/installed/catalog_walk.h"
#include "pack/installed/remover.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

struct ReconcilerConfig {
  // How long after its start an install may be given up.
  std::chrono::microseconds cleanup_grace = std::chrono::hours(24);
  size_t page_size = 64;  // packs in a run
  const Clock* clock = &Clock::system();
};

// For one thread.
class PackReconciler {
 public:
  PackReconciler(std::shared_ptr<PackInstaller> installer,
                 std::shared_ptr<const PackRemover> remover, ReconcilerConfig config = {});

  // Works on the next packs of the catalog, and removes staged files that are not needed any more.
  // A failure ends this run, and the next one continues after the pack that has caused it. After a
  // stop, an interrupted install can be resumed.
  InstallResult<> run_once(const std::stop_token& stop = {});

 private:
  InstallResult<> act(const pb::InstalledPack& pack, const std::stop_token& stop);
  InstallResult<> finish_install(const pb::InstalledPack& pack, const std::stop_token& stop);
  // Gives up an install that could not be resumed, or leaves it for another try.
  InstallResult<> settle(const pb::InstalledPack& pack, pb::PackErrorCode why);
  InstallResult<> remove_needless_files();

  // Whether `cleanup_grace` has passed since this time.
  bool is_past_grace(int64_t time_us) const;

  const std::shared_ptr<PackInstaller> installer_;
  const std::shared_ptr<const PackRemover> remover_;
  const ReconcilerConfig config_;
  ReconcileCatalog walk_;
};

}  // namespace kelbrant::pack
