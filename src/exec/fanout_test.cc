#include "exec/fanout.h"

#include "base/testing/text_cases.h"
#include "exec/testing/graph_fixture.h"
#include "graph/builtins/names.h"
#include "storage/pvalue.h"

namespace kelbrant::exec {
namespace {

using storage::AclTag;
using storage::numbered_uuid;

// Each group stands for a shard, whose answer is that of a caller limited to the group.
class Fanout : public GraphTest {
 protected:
  Fanout() {
    add(1, "g1", "a", Value(int64_t{3}));
    add(2, "g1", "b", Value(int64_t{1}));
    add(3, "g2", "a", Value(int64_t{2}));
    add(4, "g2", "c", Value());
    params = {{"two", Value(int64_t{2})}};
  }

  std::string merged_answer(std::string_view script) const {
    const auto plan = plan_of(script);
    if (!reads_graph(*plan)) return run(script);
    std::vector<PartialTable> shards;
    for (const std::string_view group : {"g1", "g2", "g3"}) {
      ExecContext shard = context(AclScope({AclTag::group_for(group)}));
      auto answer = execute_partial(*plan, shard);
      if (!answer) return answer.error().message();
      shards.push_back(*std::move(answer));
    }
    const auto merged = merge_fanout(*plan, std::move(shards));
    return merged ? shown(*merged) : merged.error().message();
  }

 private:
  void add(uint64_t id, std::string group, std::string name, Value rank) {
    put(numbered_uuid(id), {.labels = {graph::labels::kEntity},
                            .name = std::move(name),
                            .group_id = std::move(group),
                            .attributes = {{"rank", storage::to_pvalue(std::move(rank))}}});
  }
};

TEST_F(Fanout, ShardsGiveOneAnswer) {
  check_text_cases("src/exec/testdata/fanout.txt",
                   [&](std::string_view input) { return merged_answer(input); });
}

}  // namespace
}  // namespace kelbrant::exec
