// Verifies that a shard holds exactly the records of a pack.

#pragma once

#include <stop_token>

#include "base/files/file.h"
#include "exec/engine.h"
#include "pack/fault.h"
#include "pack/install/materialize.h"
#include "pack/install/record_stream.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// Compares each record of the file with what is stored, byte for byte. Fails with kDigestMismatch
// if one is missing or different, or there are others in the pack's scope. After any other failure,
// or a stop, the install can be resumed.
InstallResult<> verify_installed(const exec::Engine& engine, const pb::InstalledPack& pack,
                                 FileSystem& files, const PersistedStagedArtifact& artifact,
                                 const Materializer& materializer,
                                 const std::stop_token& stop = {});

}  // namespace kelbrant::pack
