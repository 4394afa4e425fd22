// What compaction and the part mover need of the database whose family they work on. The database
// lets only one of them at a time work on a family; flushes may add to level 0 meanwhile.

#pragma once

#include <cstdint>
#include <memory>

#include "rivize/common/readers.h"
#include "rivize/error.h"
#include "rivize/levels/levels.h"

namespace kelbrant::rivize {

class LevelHost {
 public:
  virtual ~LevelHost() = default;

  virtual std::shared_ptr<const Levels> levels() = 0;

  // All transactions, present and future, read at one of these.
  virtual Readers readers() = 0;

  // Applies the edit to the levels as they are now (`Levels::with`), in one step, and saves the
  // MANIFEST. After a failure either state may be on the disk, so no file is deleted.
  virtual Result<> install(const LevelEdit& edit) = 0;

  // Installs the edit, and then discards the tables it removed.
  Result<> replace(const LevelEdit& edit) {
    TRY(install(edit));
    for (const TableRef& table : edit.removed) table->discard();
    return {};
  }

  // These two are called from several threads at once.
  virtual uint64_t next_table_id() = 0;
  // If true, a running merge or move is aborted and its files are deleted.
  virtual bool stopping() = 0;
};

}  // namespace kelbrant::rivize
