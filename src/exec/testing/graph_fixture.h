// The fixture for tests that run Cypher over stored rows: a shard in memory, short ways to fill it,
// and answers as text.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cypher/planner.h"
#include "exec/context.h"
#include "exec/ops/execute.h"
#include "graph/apply/testing/apply_fixture.h"
#include "graph/testing/shard_fixture.h"

namespace kelbrant::exec {

// As test cases show it: `"text"`, `5`, `1.5`, `time(5)`, `(Ada)`, `[KNOWS]`,
// `(Ada)-[KNOWS]-(Bob)`.
std::string shown(const RuntimeValue& value);

// A line with the columns, then one for each row.
std::string shown(const Table& table);

std::shared_ptr<const cypher::Plan> plan_of(std::string_view script);

// A query with it may keep `bytes` at a time, and a third more as there are no others.
inline QueryMemory memory_of(uint64_t bytes) {
  return QueryMemory(std::make_shared<Ledger>((8 * bytes + 2) / 3)->account());
}

class GraphTest : public graph::ShardTest {
 protected:
  // Through the state machine. Elements get the access tag of their group, but a node keeps an
  // `acl_tag` that it has, even one that no batch could give it.
  void put(const Uuid16& uuid, pb::NodeRecord node);
  void put(const Uuid16& uuid, const Uuid16& src, uint16_t etype, const Uuid16& dst,
           pb::EdgeRecord edge = {});

  ExecContext context(AclScope scope = {}) const;

  // The answer of the last statement, or the error.
  std::string run(std::string_view script) const { return run(script, context()); }
  std::string run(std::string_view script, ExecContext context) const;

  Params params;

 private:
  graph::AppliedShard log_{*store, kShard};
};

}  // namespace kelbrant::exec
