// Decides by the file alone whether a pack may be installed, before anything is written for it. The
// file comes from strangers: it is read piece by piece, and costs no more than its limits allow.

#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/files/file.h"
#include "pack/fault.h"
#include "pack/install/materialize.h"
#include "pack/install/staging.h"
#include "pack/trust.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// Fails if the row is too large for the catalog.
Checked<> check_row(const pb::InstalledPack& row);

// The labels and edge types of a pack's records.
struct NameSet {
  using Names = std::set<std::string, std::less<>>;

  Names labels;
  Names etypes;
};

struct VerifiedStagedPack {
  // The answer to a client that only inspects the pack.
  pb::PackInspection inspection() const;
  // The pack's row in the catalog, as far as it follows from the file.
  pb::InstalledPack row() const;

  pb::PackManifest manifest;  // with a core
  Bytes pack_cid;             // in its 36 bytes
  std::string recipient_group;
  uint64_t total_bytes = 0;
  pb::PackVerificationStatus verification = pb::PackVerificationStatus::kUnspecified;
  std::vector<std::string> attested_authors;  // whose signatures have proved right; sorted
  CitationIndex citations;                    // those that records name
  NameSet names;
};

// `now_s` is since the UNIX epoch. With `require_attestation` an unsigned pack is refused whatever
// the policy says.
Checked<VerifiedStagedPack> verify_staged(const StagedArtifact& artifact, bool require_attestation,
                                          const PackTrustPolicy& policy, uint64_t now_s);

// Fails if a node with an empty shard would refuse the file even once it is signed. For those who
// make packs: the fault has a cause, and names the record that it is about.
Checked<> check_installable(const StagedArtifact& artifact);

// Whether a file that was verified before is still the pack of the catalog's row. Signatures are
// not judged again. Fails with kInstallIncomplete if the file cannot be read now.
Checked<VerifiedStagedPack> verify_persisted_for_resume(FileSystem& files,
                                                        const PersistedStagedArtifact& artifact,
                                                        const pb::InstalledPack& row);

}  // namespace kelbrant::pack
