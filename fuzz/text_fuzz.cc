// Fuzzes the parsers of texts and small files: Cypher scripts, queries, templates, tokens and their
// policies, certificates, origins of web pages, model files and the configuration.

#include <string>
#include <string_view>

#include <fmt/format.h>
#include <unistd.h>

#include "authz/proofs/delegation.h"
#include "authz/proofs/invocation.h"
#include "authz/proofs/policy.h"
#include "authz/testing/tokens.h"
#include "base/files/file.h"
#include "cli/config/file.h"
#include "cypher/parser.h"
#include "cypher/planner.h"
#include "edge/certificates.h"
#include "edge/grpc/origins.h"
#include "edge/identity.h"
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
  kDelegation = 'd',
  kSelector = 'j',
  kCertificate = 'x',
  kOrigin = 'o',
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

// Also evaluates the policy, whose cost a stranger decides.
void read_delegation(ByteView bytes) {
  static const authz::Cbor kArguments(
      authz::Cbor::Map({{"a", authz::Cbor::List({"b", authz::Cbor::Integer{1}})}}));
  (void)authz::Invocation::decode(bytes);
  const auto encoded = authz::EncodedDelegation::decode(bytes);
  if (!encoded) return;
  (void)authz::check_policy(encoded->delegation.policy, kArguments);
  const auto again = authz::policy_from_cbor(authz::policy_to_cbor(encoded->delegation.policy));
  INVARIANT(again, "conditions that were read can be passed on");
}

void read_certificate(ByteView der) {
  (void)edge::read_certificates(der);
  const edge::Certificate certificate = edge::parse_certificate(der);
  if (!certificate) return;
  (void)edge::is_for_host(certificate.get(), "10.0.0.1");
  (void)edge::is_for_host(certificate.get(), "node.example");
}

// Two lines: the headers "origin" and "host".
void read_origin(std::string_view lines) {
  static const edge::Origins kOrigins(false, {"node.example"});
  const std::string_view origin = lines.substr(0, lines.find('\n'));
  const std::string_view host = lines.substr(std::min(lines.size(), origin.size() + 1));
  edge::Metadata headers;
  headers.add("origin", origin);
  headers.add("host", host);
  INVARIANT(!kOrigins.admit(headers) || origin.contains("://"), "a page has a host");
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
      (void)index::Query::parse(input);
      return;
    case kTemplate:
      return render(input);
    case kToken:
      return read_token(input);
    case kDelegation:
      return read_delegation(input);
    case kCertificate:
      return read_certificate(input);
    case kOrigin:
      return read_origin(input);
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
  write(kDelegation,
        authz::Grant{.policy = {authz::Statement::equal(".a[0]", authz::Cbor("b"))}}.sign());
  const auto minted =
      edge::mint_identity("ca", "node", std::vector<std::string>{"node.example", "::1"});
  INVARIANT(minted, "a certificate can be made");
  write(kCertificate, edge::der_of(edge::read_certificates(minted->node_cert_pem).at(0).get()));
  write(kOrigin, "https://node.example:8080\nnode.example:50051");
  write(kOrigin, "http://[::1]\n[::1]:50051");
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
