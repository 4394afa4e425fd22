#include "graph/text/postings.h"

#include <fmt/core.h>

#include "base/testing/test.h"
#include "graph/builtins/names.h"

namespace kelbrant::graph {
namespace {

using storage::Uuid16;

struct RecordingSink final : PostingSink {
  void put_post(uint8_t field, std::string_view term, const Uuid16&, uint32_t frequency) override {
    calls += fmt::format("put {} {}={}; ", field, term, frequency);
  }
  void del_post(uint8_t field, std::string_view term, const Uuid16&) override {
    calls += fmt::format("del {} {}; ", field, term);
  }
  void set_doclen(uint8_t field, const Uuid16&, uint32_t length) override {
    calls += fmt::format("len {} {}; ", field, length);
  }
  void del_doclen(uint8_t field, const Uuid16&) override {
    calls += fmt::format("len {} gone; ", field);
  }
  void bump_df(uint8_t field, std::string_view term, int64_t delta) override {
    calls += fmt::format("df {} {}{:+}; ", field, term, delta);
  }
  void bump_corpus(uint8_t field, int64_t doc_delta, int64_t len_delta) override {
    calls += fmt::format("corpus {} {:+} {:+}; ", field, doc_delta, len_delta);
  }

  std::string calls;
};

pb::NodeRecord entity(std::string name) { return {.labels = {labels::kEntity}, .name = name}; }

TEST(Postings, ChangeOnlyWhatDiffers) {
  const pb::NodeRecord unindexed;
  const pb::NodeRecord community{.labels = {labels::kCommunity}, .name = "x"};
  const std::tuple<pb::NodeRecord, pb::NodeRecord, std::string_view> cases[] = {
      {unindexed, unindexed, ""},
      {entity("x y"), entity("Y, the X"), ""},
      {unindexed, entity("y x y"),
       "put 1 x=1; df 1 x+1; put 1 y=2; df 1 y+1; len 1 3; corpus 1 +1 +3; "},
      {unindexed, entity("the"), "len 1 0; corpus 1 +1 +0; "},
      {entity("y x y"), unindexed,
       "del 1 x; df 1 x-1; del 1 y; df 1 y-1; len 1 gone; corpus 1 -1 -3; "},
      {entity("x y"), entity("x y y"), "put 1 y=2; len 1 3; corpus 1 +0 +1; "},
      {entity("x y"), entity("y z"), "put 1 z=1; df 1 z+1; del 1 x; df 1 x-1; "},
      {entity("x"), community,
       "del 1 x; df 1 x-1; len 1 gone; corpus 1 -1 -1; "
       "put 2 x=1; df 2 x+1; len 2 1; corpus 2 +1 +1; "},
  };
  for (const auto& [before, after, calls] : cases) {
    RecordingSink sink;
    postings::maintain(sink, Uuid16(), &before, &after);
    EXPECT_EQ(sink.calls, calls) << before.name << " -> " << after.name;
  }
}

}  // namespace
}  // namespace kelbrant::graph
