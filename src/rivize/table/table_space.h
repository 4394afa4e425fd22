// Where and how one column family keeps its tables. It never changes; the family owns it, and hands
// it to whatever writes, opens or merges them.

#pragma once

#include <memory>
#include <string>

#include "rivize/common/comparator.h"
#include "rivize/config.h"
#include "rivize/table/table_store.h"

namespace kelbrant::rivize {

struct TableSpace {
  std::shared_ptr<TableStore> store;
  std::string family;  // its name
  ColumnFamilyConfig config;
  Comparator comparator;

  // The family's own directory, in which all new tables are written. The family creates it.
  std::string dir() const { return store->home().family_dir(family); }
};

}  // namespace kelbrant::rivize
