// Finishes what crashes and elections have left of installs and removals. Every node walks the
// whole catalog, and takes care of the packs whose shards it leads.
//
// A removed pack can never be installed again, so nothing is removed that might still end well.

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
  // From its beginning on, an install has so long before it may be given up.
  std::chrono::microseconds cleanup_grace = std::chrono::hours(24);
  size_t page_size = 64;  // packs in a run
  const Clock* clock = &Clock::system();
};

// For one thread.
class PackReconciler {
 public:
  PackReconciler(std::shared_ptr<PackInstaller> installer,
                 std::shared_ptr<const PackRemover> remover, ReconcilerConfig config = {});

  // Takes up the next packs of the catalog, and clears the staging directory. A failure ends this
  // run; the next one goes on behind the pack that has caused it. So does a stop, which leaves an
  // install to be gone on with.
  InstallResult<> run_once(const std::stop_token& stop = {});

 private:
  InstallResult<> act(const pb::InstalledPack& pack, const std::stop_token& stop);
  InstallResult<> finish_install(const pb::InstalledPack& pack, const std::stop_token& stop);
  // Of an install that cannot go on, for this reason.
  InstallResult<> settle(const pb::InstalledPack& pack, pb::PackErrorCode why);
  InstallResult<> remove_needless_files();

  // Whether this was longer ago than an install may take.
  bool is_past_grace(int64_t time_us) const;

  const std::shared_ptr<PackInstaller> installer_;
  const std::shared_ptr<const PackRemover> remover_;
  const ReconcilerConfig config_;
  ReconcileCatalog walk_;
};

}  // namespace kelbrant::pack
