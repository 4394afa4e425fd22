// The names of a shard's labels and edge types, and the ids that records and keys hold in their
// place. Whoever can read the shard has it at hand:
//
//   const uint16_t person = at.names().label_id("Person");
//
// A name keeps its id for good. All shards have the same built-in names (graph/builtins/names.h);
// any other has an id of its own on each, so what leaves a shard carries names.
//
// Held in memory, and thread-safe. The state machine adds the names of a batch before it commits
// the records that have them; graph/names.h has the row in which they are stored.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/threads/mutex.h"
#include "wire/pb/records.h"

namespace kelbrant::storage {

class SchemaRegistry {
 public:
  // The id of every name that the shard does not know. No record has it, so a search finds nothing.
  static constexpr uint16_t kUnknown = 65'535;

  SchemaRegistry();

  uint16_t label_id(std::string_view name) const { return id_of(labels_, name); }
  uint16_t etype_id(std::string_view name) const { return id_of(etypes_, name); }

  // Nothing if no name has the id. The text lives as long as the registry.
  std::optional<std::string_view> label_name(uint32_t id) const { return name_of(labels_, id); }
  std::optional<std::string_view> etype_name(uint32_t id) const { return name_of(etypes_, id); }

  void add(const pb::SchemaMap& names) EXCLUDES(mutex_);

 private:
  // Changed only under the mutex.
  struct Names {
    void add(std::string_view name, uint32_t id);

    std::unordered_map<uint32_t, std::string> texts;
    std::unordered_map<std::string_view, uint16_t> ids;
  };

  uint16_t id_of(const Names& names, std::string_view name) const EXCLUDES(mutex_);
  std::optional<std::string_view> name_of(const Names& names, uint32_t id) const EXCLUDES(mutex_);

  mutable SharedMutex mutex_;
  Names labels_;
  Names etypes_;
};

}  // namespace kelbrant::storage
