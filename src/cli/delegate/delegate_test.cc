#include <fstream>

#include "authz/testing/tokens.h"
#include "base/clock.h"
#include "base/testing/test.h"
#include "base/text/base64.h"
#include "cli/delegate/chain.h"
#include "cli/delegate/custodian.h"

namespace kelbrant::cli {
namespace {

using authz::did_of;
using testing::HasSubstr;
using testing::StartsWith;

constexpr uint8_t kCustodian = 1, kOperator = 2, kAgent = 3;

class DelegateTest : public testing::Test {
 protected:
  DelegateTest() {
    for (const uint8_t seed : {kCustodian, kOperator, kAgent}) write(key(seed), Bytes(32, seed));
  }

  static void write(const std::string& path, std::string_view text) {
    std::ofstream(path) << text << std::flush;
  }
  std::string key(uint8_t seed) const { return dir / std::to_string(seed); }

  static std::string run(auto parse, auto mint, const std::vector<std::string>& words,
                         DelegationDocument* made = nullptr) {
    const std::vector<std::string_view> views(words.begin(), words.end());
    const auto options = parse(views);
    if (!options) return options.error();
    const auto document = mint(*options);
    if (!document) return document.error();
    if (made) *made = *document;
    return std::string(kNoError);
  }

  // With the options that are always needed, unless they are among the others.
  std::string mint_with(std::vector<std::string> words, DelegationDocument* made = nullptr) const {
    words.insert(words.begin(),
                 {"--to", did_of(kOperator).to_text(), "--custodian-key", key(kCustodian)});
    return run(parse_mint_options, mint, words, made);
  }
  std::string chain_with(std::vector<std::string> words, DelegationDocument* made = nullptr) const {
    words.insert(words.begin(), {"--chain-from", dir / "grant", "--key", key(kOperator), "--to",
                                 did_of(kAgent).to_text(), "--expires", "7d"});
    return run(parse_chain_options, mint_chained, words, made);
  }

  // What the last entry says.
  static authz::Delegation last(const DelegationDocument& document) {
    return must(
               authz::EncodedDelegation::decode(*from_base64(document.delegations.back().envelope)))
        .delegation;
  }

  TempDir dir;
};

TEST_F(DelegateTest, DurationsHaveAUnit) {
  const std::pair<std::string_view, uint64_t> good[] = {
      {"7d", 604'800}, {"90m", 5'400}, {" +2h ", 7'200}, {"45", 45}, {"0s", 0}};
  for (const auto& [text, seconds] : good) EXPECT_EQ(parse_duration_secs(text), seconds) << text;
  for (const std::string text : {"", "d", "-1d", "1w", "+", "1 d", "18446744073709551615m"}) {
    const auto seconds = parse_duration_secs(text);
    EXPECT_EQ(seconds ? "" : seconds.error(), "invalid --expires duration \"" + text + "\"");
  }
}

TEST_F(DelegateTest, TheCustodianGrants) {
  DelegationDocument made;
  EXPECT_EQ(mint_with({"--command", "/memory", "--group", "alpha", "--expires", "1h"}, &made),
            kNoError);
  const authz::Delegation grant = last(made);
  EXPECT_EQ(grant.issuer, did_of(kCustodian));
  EXPECT_EQ(grant.audience, did_of(kOperator));
  EXPECT_EQ(grant.subject, authz::KelbrantDid::of_group("alpha"));
  EXPECT_EQ(grant.group_name, "alpha");
  EXPECT_EQ(grant.command.text(), "/memory");
  const int64_t left = *grant.expires_s - Clock::system().now_ms() / 1000;
  EXPECT_TRUE(left > 3000 && left <= 3600) << left;
  EXPECT_EQ(made.to_text(),
            "{\n  \"subject\": \"did:kelbrant:group:9999721509958787115\",\n"
            "  \"group\": \"alpha\",\n  \"command\": \"/memory\",\n  \"audience\": \"" +
                did_of(kOperator).to_text() + "\",\n  \"delegations\": [\n    { \"cid\": \"" +
                made.delegations[0].cid + "\", \"envelope\": \"" + made.delegations[0].envelope +
                "\" }\n  ]\n}\n");

  EXPECT_EQ(mint_with({"--command", "/memory", "--group", "a\x01\""}, &made), kNoError);
  EXPECT_THAT(made.to_text(), HasSubstr("\"group\": \"a\\u0001\\\"\",\n"));

  const std::string packs[] = {Cid{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'a')}.to_text(),
                               Cid{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'b')}.to_text()};
  EXPECT_EQ(mint_with({"--pack-cid", packs[0], "--pack-cid", packs[1]}, &made), kNoError);
  EXPECT_EQ(made.subject, "did:kelbrant:group:0");
  EXPECT_THAT(made.to_text(),
              HasSubstr("  \"packCids\": [\"" + packs[0] + "\", \"" + packs[1] + "\"],\n"));
  EXPECT_EQ(last(made).policy.at(0).kind, authz::Statement::Kind::kOr);
  EXPECT_EQ(mint_with({"--diff-cid", packs[0], "--diff-cid", packs[1]}, &made), kNoError);
  EXPECT_EQ(last(made).policy.at(1).selector.text, ".target_pack_cid");
  EXPECT_EQ(mint_with({"--command", "/inference/generate"}, &made), kNoError);
  EXPECT_EQ(made.subject, "did:kelbrant:group:0");
}

TEST_F(DelegateTest, WrongGrantsAreNotSigned) {
  write(dir / "short", std::string(62, 'a') + '\n');
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"--key", "x"}, "unknown argument '--key'"},
      {{"--out"}, "--out requires a value"},
      {{"--group", "a", "--subject", "b"}, "--subject and --group both name the subject"},
      {{"--pack-cid", "a", "--diff-cid", "b"}, "--pack-cid and --diff-cid pin different"},
      {{"--diff-cid", "a"}, "--diff-cid must be given exactly twice (base then target), got 1"},
      {{"--command", "/memory"}, "--group <name> (or --subject <did>) is required for command"},
      {{"--command", "/Admin", "--group", "a"}, "invalid --command \"/Admin\": command must be"},
      {{"--group", ""}, "--group requires a non-empty group name"},
      {{"--group", "ä"}, "--group \"ä\" must be ASCII"},
      {{"--command", "/memory", "--group", "did:kelbrant:content:1"}, "--group \"did:kelbrant:"},
      {{"--command", "/admin/logs", "--group", "a"}, "--group does not fit --command"},
      {{"--subject", "x"}, "invalid --subject \"x\": unknown DID method"},
      {{"--to", "did:kelbrant:group:1"}, "--to must be a did:key principal, got a subject DID"},
      {{"--custodian-key", dir / "gone"}, "cannot read --custodian-key " + (dir / "gone") + ": No"},
      {{"--custodian-key", dir / "short"},
       "custodian key must be 32 raw bytes or 64 hex chars, got 63 bytes"},
      {{"--pack-cid", "x"}, "invalid --pack-cid \"x\": "},
      {{"--expires", "300000000y"}, "invalid --expires duration"},
      {{"--expires", "300000000000d"}, "--expires lies too far ahead"}};
  for (const auto& [words, problem] : cases) EXPECT_THAT(mint_with(words), StartsWith(problem));
  EXPECT_EQ(run(parse_mint_options, mint, {}), "--to <did:key> is required");
}

TEST_F(DelegateTest, HoldersPassOnWhatTheyHold) {
  DelegationDocument grant, chain;
  ASSERT_EQ(mint_with({"--command", "/memory", "--group", "alpha", "--expires", "1h"}, &grant),
            kNoError);
  write(dir / "grant", grant.to_text());
  EXPECT_EQ(chain_with({"--command", "/memory/read"}, &chain), kNoError);
  EXPECT_EQ(chain.delegations.size(), 2);
  EXPECT_EQ(chain.delegations[0].envelope, grant.delegations[0].envelope);
  EXPECT_EQ(chain.group, "alpha");
  EXPECT_EQ(last(chain).command.text(), "/memory/read");
  EXPECT_EQ(last(chain).expires_s, last(grant).expires_s);  // not the 7 days that were asked for

  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"--group", "a"}, "--group belongs to the custodian mint, not --chain-from."},
      {{"--command", "/memoryx"}, "--command \"/memoryx\" is not within the grant you hold"},
      {{"--command", "/admin"}, "--command \"/admin\" is not within the grant you hold (/memory)."},
      {{"--expires", "0s"}, "the grant in --chain-from has already expired"},
      {{"--key", key(kAgent)}, "--chain-from was delegated to " + did_of(kOperator).to_text()},
      {{"--to", did_of(kOperator).to_text()}, "--to is your own key"},
      {{"--chain-from", dir / "gone"}, "cannot read --chain-from "}};
  for (const auto& [words, problem] : cases) EXPECT_THAT(chain_with(words), StartsWith(problem));

  std::swap(chain.delegations[0], chain.delegations[1]);
  const std::pair<std::string, std::string> documents[] = {
      {chain.to_text(), "--chain-from does not link: proof 1 is issued by "},
      {"{", "--chain-from " + (dir / "grant") + " is not the JSON `kelbrant delegate` writes: "},
      {"[]", "--chain-from has no `delegations` array"},
      {R"({"delegations": []})", "--chain-from carries no proofs"},
      {R"({"delegations": [{"cid": "x"}]})", "proof 0 in --chain-from has no envelope string"},
      {R"({"delegations": [{"cid": "x", "envelope": "!"}]})",
       "proof 0 in --chain-from has a non-base64 envelope"},
      {R"({"delegations": [{"cid": "x", "envelope": "AAAA"}]})",
       "proof 0 in --chain-from is not a UCAN delegation"}};
  for (const auto& [text, problem] : documents) {
    write(dir / "grant", text);
    EXPECT_THAT(chain_with({}), StartsWith(problem)) << text;
  }
}

}  // namespace
}  // namespace kelbrant::cli
