// The parts of an open database, wired together. It is shared by the `DB` and its transactions, so
// that these can still read after the `DB` has closed and gone. docs/rivize.md tells how the parts
// work together, and in which order their locks are taken.

#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "base/files/file.h"
#include "base/threads/mutex.h"
#include "rivize/engine/catalog.h"
#include "rivize/engine/commit_pipeline.h"
#include "rivize/engine/compactor.h"
#include "rivize/engine/flusher.h"
#include "rivize/engine/publisher.h"
#include "rivize/engine/signal.h"
#include "rivize/engine/snapshots.h"
#include "rivize/engine/view.h"
#include "rivize/engine/write_buffer.h"
#include "rivize/log/poison.h"
#include "rivize/options.h"
#include "rivize/table/table_store.h"

namespace kelbrant::rivize {

struct DbInner {
  DbInner(Options options, std::unique_ptr<File> lock_file, std::shared_ptr<TableStore> store);

  // A family in the given slot, on the unified buffer or a new one of its own. No file is touched.
  Result<std::unique_ptr<ColumnFamily>> make_family(std::string name, ColumnFamilyConfig config,
                                                    size_t slot);

  std::vector<WriteBuffer*> buffers() const;

  // Writes out all memtables and removes their logs.
  Result<> flush();

  const Options options;

  Mutex lifecycle_mutex;                                        // creating families, and closing
  std::unique_ptr<File> lock_file GUARDED_BY(lifecycle_mutex);  // null once closed

  const std::shared_ptr<TableStore> store;
  Signal room;
  Poison poison{[this] { room.raise(); }};
  LogContext logs{*options.file_system, poison};
  const std::shared_ptr<WriteBuffer> unified_buffer;  // null in the per-family layout
  bool may_lack_commits = false;                      // set by recovery

  CurrentView view;
  Publisher publisher{poison};
  Snapshots snapshots{publisher.visible_seq()};
  Catalog catalog{options, *store, poison, view, snapshots};
  Compactor compactor{options, poison, catalog, snapshots, room};
  Flusher flusher{options, logs, catalog, snapshots, compactor, room};
  CommitPipeline pipeline{*store, poison, room, view, publisher, flusher};
};

// The database of this thread's `DB::Deferral`, if it has one.
inline thread_local const DbInner* deferring_db = nullptr;

}  // namespace kelbrant::rivize
