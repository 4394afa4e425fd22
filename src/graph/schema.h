// A shard's dictionary between the names of labels and edge types and the ids that records and keys
// carry. Ids are the shard's own: what travels between shards carries names.
//
// A registry is a plain value, loaded for one transaction, and cheap to copy. Whoever builds a
// batch interns names in it and puts the new pairs into the batch; the state machine then persists
// them on every replica.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/threads/mutex.h"
#include "graph/builtins/names.h"
#include "graph/error.h"
#include "graph/types.h"
#include "wire/map.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

class SchemaRegistry {
 public:
  using Assignments = wire::Map<std::string, uint32_t>;

  struct Interned {
    uint32_t id = 0;
    bool newly_assigned = false;

    bool operator==(const Interned&) const = default;
  };

  // The built-in names alone.
  static SchemaRegistry seeded() { return from_schema_map({}); }
  static Result<SchemaRegistry> load(rivize::Txn& txn, const Store& store, uint32_t shard);

  // The stored form has only the custom names. Its older layout is read, and never written.
  static SchemaRegistry from_schema_map(pb::SchemaMap map);
  pb::SchemaMap to_schema_map() const;

  // Adds a batch's pairs to the shard's stored map, in the caller's transaction. If one of them
  // would give a name a second id or an id a second name, as when two batches were built from one
  // view, the batch is invalid and nothing is written.
  static Result<> persist_interned(rivize::Txn& txn, const Store& store, uint32_t shard,
                                   const Assignments& labels, const Assignments& etypes);

  // Labels and edge types have their own names but draw new ids from one counter. Names are
  // compared byte for byte. No id is refused here, though keys have room for only 16 bits.
  Interned intern_label(std::string_view name) { return intern(labels_, name); }
  Interned intern_etype(std::string_view name) { return intern(etypes_, name); }
  uint32_t next_custom_id() const;

  std::optional<uint32_t> label_id(std::string_view name) const { return labels_.id(name); }
  std::optional<uint32_t> etype_id(std::string_view name) const { return etypes_.id(name); }

  // The views hold until the registry changes.
  std::optional<std::string_view> label_name(uint32_t id) const { return labels_.name(id); }
  std::optional<std::string_view> etype_name(uint32_t id) const { return etypes_.name(id); }

 private:
  struct Names {
    std::optional<uint32_t> id(std::string_view name) const;
    std::optional<std::string_view> name(uint32_t id) const;
    // False at the first pair that contradicts those before it.
    bool add(const Assignments& pairs);
    Assignments custom() const;

    std::span<const BuiltinName> builtin;
    std::shared_ptr<const Assignments> stored;
    Assignments added = {};  // since it was loaded
  };

  SchemaRegistry(Names labels, Names etypes)
      : labels_(std::move(labels)), etypes_(std::move(etypes)) {}

  Interned intern(Names& names, std::string_view name);

  Names labels_;
  Names etypes_;
};

// Caches a shard's decoded registry for callers that load it for every request. Thread-safe.
class SchemaCache {
 public:
  // The same as `SchemaRegistry::load`.
  Result<SchemaRegistry> load(rivize::Txn& txn, const Store& store, uint32_t shard)
      EXCLUDES(mutex_);

 private:
  SharedMutex mutex_;
  Bytes row_ GUARDED_BY(mutex_);
  SchemaRegistry registry_ GUARDED_BY(mutex_) = SchemaRegistry::seeded();  // decoded from `row_`
};

}  // namespace kelbrant::graph
