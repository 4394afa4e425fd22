// Packs in a catalog, in whatever state a test needs them.

#pragma once

#include "meta/testing/test_meta_group.h"
#include "pack/install/catalog.h"
#include "pack/install/testing/test_pack.h"

namespace kelbrant::pack {

// Takes the pack's row as far as this state, and returns it. Not for the states of a removal.
inline pb::InstalledPack put_in_catalog(const PackCatalog& catalog, pb::InstalledPack row,
                                        pb::PackState state = pb::PackState::kReady) {
  row.state = pb::PackState::kStaging;
  must(catalog.group().proposer->propose(pb::MetaCommand::reserve_pack_install(
      {.installed_pack = row,
       .scope_binding = pb::PackScopeBinding{row.pack_scope_id, row.pack_cid}})));
  for (const pb::PackState next : {pb::PackState::kInstalling, state}) {
    if (state == pb::PackState::kStaging) break;
    row.state = next;
    must(catalog.put(row));
  }
  return row;
}

}  // namespace kelbrant::pack
