// What Cypher answers, as the cases of testdata/ say, and what it must not do on the way.

#include "base/testing/text_cases.h"
#include "exec/testing/graph_fixture.h"
#include "graph/builtins.h"
#include "storage/pvalue.h"

namespace kelbrant::exec {
namespace {

using storage::AclTag;
using storage::numbered_uuid;
using storage::Timestamp;
namespace etypes = graph::etypes;
namespace labels = graph::labels;

pb::PValue pvalue(auto content) { return storage::to_pvalue(Value(std::move(content))); }

// Ada, Bob and Cyd know each other in a circle; so do the communities X, Y and Z.
class Reads : public GraphTest {
 protected:
  Reads() {
    const Uuid16 ada = numbered_uuid(1), bob = numbered_uuid(2), cyd = numbered_uuid(3),
                 talk = numbered_uuid(4);
    put(ada, {.labels = {labels::kEntity},
              .name = "Ada",
              .group_id = "g1",
              .created_at_us = 5,
              .summary = "writes code",
              .attributes = {{"age", pvalue(int64_t{36})},
                             {"tags", pvalue(Value::List{Value("x"), Value("y")})}}});
    put(bob, {.labels = {labels::kEntity},
              .name = "Bob",
              .group_id = "g1",
              .created_at_us = 7,
              .attributes = {{"age", pvalue(40.5)}}});
    put(cyd, {.labels = {labels::kEntity, labels::kSaga}, .name = "Cyd", .group_id = "g2"});
    put(talk, {.labels = {labels::kEpisodic},
               .name = "Talk",
               .group_id = "g1",
               .created_at_us = 9,
               .attributes = {{"valid_at", pvalue(Timestamp{100})}}});
    put(numbered_uuid(5), {.labels = {labels::kEntity},
                           .name = "Hidden",
                           .group_id = "g1",
                           .acl_tag = AclTag{AclTag::Kind::kPackScope, 1}.to_bytes()});

    put(numbered_uuid(0x11), ada, etypes::kRelatesTo, bob,
        {.name = "KNOWS",
         .fact = "Ada knows Bob",
         .group_id = "g1",
         .t_created_us = 1,
         .t_valid_us = 10,
         .episodes = {talk.to_bytes()},
         .attributes = {{"weight", pvalue(0.5)}}});
    put(numbered_uuid(0x12), bob, etypes::kRelatesTo, cyd, {.name = "LIKES", .group_id = "g1"});
    put(numbered_uuid(0x13), cyd, etypes::kRelatesTo, ada, {.name = "PAYS", .group_id = "g2"});
    put(numbered_uuid(0x14), talk, etypes::kMentions, ada, {.name = "MENTIONS", .group_id = "g1"});
    put(numbered_uuid(0x15), bob, etypes::kRelatesTo, bob, {.name = "DOUBTS", .group_id = "g1"});

    for (uint64_t i = 0; i < 3; ++i) {
      put(numbered_uuid(0x20 + i),
          {.labels = {labels::kCommunity}, .name = std::string(1, "XYZ"[i]), .group_id = "g3"});
    }
    for (uint64_t i = 0; i < 3; ++i) {
      put(numbered_uuid(0x30 + i), numbered_uuid(0x20 + i), etypes::kNextEpisode,
          numbered_uuid(0x20 + (i + 1) % 3), {.name = std::string(1, "xyz"[i]), .group_id = "g3"});
    }
    store.put(storage::Cf::kVVec, storage::keys::vec_key(kShard, 0, ada),
              hex_bytes("00004040 00008040"));
    params = {{"ada", Value("00000000-0000-0000-0000-000000000001")},
              {"bob", Value("00000000-0000-0000-0000-000000000002")},
              {"ids", Value(Value::List{Value("00000000-0000-0000-0000-000000000001"),
                                        Value("00000000-0000-0000-0000-000000000003")})},
              {"two", Value(int64_t{2})}};
  }
};

TEST_F(Reads, ExpressionsHaveTheirValues) {
  check_text_cases("src/exec/testdata/expressions.txt", [&](std::string_view input) {
    std::string values;
    while (!input.empty()) {
      const std::string_view expression = input.substr(0, input.find('\n'));
      input.remove_prefix(std::min(expression.size() + 1, input.size()));
      const std::string answer =
          run("MATCH p = (n {uuid: $ada})-[r:RELATES_TO]->(m {uuid: $bob}) RETURN " +
              std::string(expression) + " AS value");
      // Errors that show a whole record end at its first brace.
      const std::string_view line = std::string_view(answer).substr(answer.find('\n') + 1);
      const size_t record = line.find("{ uuid");
      values.append(line.substr(0, record == line.npos ? record : record + 1)) += '\n';
    }
    return values;
  });
}

TEST_F(Reads, StatementsGiveTheirRows) {
  check_text_cases("src/exec/testdata/reads.txt",
                   [&](std::string_view input) { return run(input); });
}

}  // namespace
}  // namespace kelbrant::exec
