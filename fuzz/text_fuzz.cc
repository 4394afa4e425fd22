// Fuzzes the parsers of texts and small files: Cypher scripts, queries, templates, tokens and their
// policies, model files and the configuration.

#include <string>
#include <string_view>

#include <fmt/format.h>
#include <unistd.h>

#include "authz/proofs/policy.h"
#include "base/files/file.h"
#include "cli/config/file.h"
#include "cypher/parser.h"
#include "cypher/planner.h"
#include "fuzzer.h"
#include "index/text/query.h"
#include "inference/local/tensor_file.h"
#include "inference/local/tokenizer.h"
#include "inference/model/json.h"
#include "inference/prompts/template.h"

namespace kelbrant {
namespace {

enum Input : char {
  kScript = 's',
  kQuery = 'q',
  kTemplate = 't',
  kToken = 'c',
  kSelector = 'j',
  kTokenizer = 'v',
  kWeights = 'w',
  kConfig = 'k',
};

void read_script(std::string_view text) {
  const bool is_write = cypher::query_is_write(text);
  const auto script = cypher::parse_script(text);
  INVARIANT(script || is_write, "what does not parse counts as a write");
  if (script) (void)cypher::plan_script(*script);
}

void render(std::string_view source) {
  const auto compiled = inference::Template::compile(source);
  if (!compiled) return;
  static const inference::Json kContext = {
      {"a", "text <b>"}, {"n", 3}, {"list", {1, "two", {{"a", "x"}}}}, {"none", nullptr}};
  (void)compiled->render(kContext);
}

void read_token(ByteView bytes) {
  const auto value = authz::Cbor::decode(bytes);
  if (!value) return;
  INVARIANT(value->encode() == bytes, "what was decoded encodes to the same bytes");
  (void)authz::policy_from_cbor(*value);
}

void read_tokenizer(std::string_view json) {
  const auto tokenizer = inference::Tokenizer::parse(json);
  if (!tokenizer) return;
  for (const std::string_view text : {"", "Hello, wörld! 123", "\xff\xfe", "   a\n"}) {
    const size_t limit = tokenizer->frame_size(false) + 8;
    INVARIANT(tokenizer->encode(text, limit).ids.size() <= limit, "the limit holds");
  }
}

void read_weights(ByteView bytes) {
  static const std::string path = fmt::format("/dev/shm/kelbrant-fuzz-{}", getpid());
  const auto file = FileSystem::real().open(path, OpenMode::kReplace);
  INVARIANT(file && (*file)->write_at(0, bytes), "the file can be written");
  const auto weights = inference::TensorFile::open(path);
  (void)FileSystem::real().remove(path);
  if (weights && weights->has("a")) (void)weights->read("a", {2, 2});
}

}  // namespace

void run(char kind, ByteView input) {
  switch (kind) {
    case kScript:
      return read_script(input);
    case kQuery:
      (void)index::Query::parse(input, graph::Tokenizer());
      return;
    case kTemplate:
      return render(input);
    case kToken:
      return read_token(input);
    case kSelector:
      (void)authz::Selector::parse(input);
      return;
    case kTokenizer:
      return read_tokenizer(input);
    case kWeights:
      return read_weights(input);
    case kConfig:
      (void)cli::parse_config(input);
      return;
  }
}

void write_seeds(FunctionRef<void(char kind, ByteView input)> write) {
  for (const char* const text :
       {"MATCH (a:Entity {name: $x})-[r:KNOWS*1..3]->(b) WHERE a.age > 1 AND NOT b.x IN [1, 2] "
        "OPTIONAL MATCH (b)--(c) RETURN DISTINCT a, count(*) AS n ORDER BY n DESC SKIP 1 LIMIT 5",
        "UNWIND [1, 2.5e3, 'a\\n', null] AS x WITH x WHERE x IS NOT NULL MERGE (n:Item {uuid: x}) "
        "ON CREATE SET n.a = x ON MATCH SET n += {b: true} REMOVE n.c; MATCH (n) DETACH DELETE n",
        "CALL db.index.fulltext.queryNodes('node_name_and_summary', 'x') YIELD node, score RETURN "
        "CASE WHEN score > 1 THEN node.name ELSE toUpper('b')[0..1] END"}) {
    write(kScript, text);
  }
  write(kQuery, "community_name:river AND well-known OR \"x\"");
  write(kTemplate,
        "{% for x in list -%}{{ loop.index }}: {{ x | default('a') | upper }}{% else %}-{% endfor "
        "%}{% if n > 2 and a is defined %}{{ list | length }}{% endif %}{# c #}{% set b = a %}");
  write(kToken, authz::Cbor(authz::Cbor::List({authz::Cbor("=="), authz::Cbor(".pack_cid"),
                                               authz::Cbor(authz::Cbor::Integer{7})}))
                    .encode());
  write(kSelector, ".a[\"b\"][-1]?[]");
  write(kTokenizer,
        R"({"model": {"type": "WordPiece", "unk_token": "[UNK]", "vocab": {"[UNK]": 0, "a": 1,
            "##b": 2}}, "normalizer": {"type": "BertNormalizer", "lowercase": true},
            "pre_tokenizer": {"type": "BertPreTokenizer"}, "added_tokens": []})");
  write(kWeights, std::string("\x40\0\0\0\0\0\0\0", 8) +
                      R"({"a": {"dtype": "F32", "shape": [2, 2], "data_offsets": [0, 16]}}    )" +
                      std::string(16, '\0'));
  write(kConfig,
        "# a comment\nllm:\n  max_inflight: 4\nserver:\n  listen: \"127.0.0.1:1\"  # here\n");
}

}  // namespace kelbrant
