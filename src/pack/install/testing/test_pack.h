// A pack that can be installed, as its file and as its row in the catalog.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "exec/engine.h"
#include "pack/install/materialize.h"
#include "pack/install/record_stream.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

struct TestPack {
  // Nodes with a label and a citation each, and edges from one to the next. The texts are random,
  // so that no two packs are the same.
  explicit TestPack(size_t nodes = 5, size_t edges = 3, size_t text_size = 20);

  Materializer materializer(const exec::Engine& engine) const {
    return {row.pack_cid, row.pack_scope_id, citations, engine.store().names()};
  }

  // Writes the file there.
  PersistedStagedArtifact stage(const std::string& path) const;

  // Commits all records at once, so there cannot be many.
  kelbrant::Result<> put_records(exec::Engine& engine) const;

  Bytes file;
  pb::InstalledPack row;  // being installed in shard 1
  CitationIndex citations;
};

}  // namespace kelbrant::pack
