#include "authz/keys/did.h"

#include "authz/testing/tokens.h"
#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

TEST(KelbrantDid, ReadsWhatItWrites) {
  const std::pair<KelbrantDid, std::string_view> cases[] = {
      {did_of(1), "did:key:z6Mkon3Necd6NkkyfoGoHxid2znGc59LU3K7mubaRcFbLfLX"},
      {KelbrantDid::of_group(0), "did:kelbrant:group:0"},
      {KelbrantDid::of_content(UINT64_MAX), "did:kelbrant:content:18446744073709551615"}};
  for (const auto& [did, text] : cases) {
    EXPECT_EQ(did.to_text(), text);
    EXPECT_EQ(must(KelbrantDid::parse(text)), did);
  }
  EXPECT_EQ(must(KelbrantDid::parse("did:kelbrant:group:+007")), KelbrantDid::of_group(7));
  EXPECT_NE(KelbrantDid::of_group(5), KelbrantDid::of_content(5));
}

TEST(KelbrantDid, RefusesOtherTexts) {
  const std::string key = did_of(1).to_text();
  const std::pair<std::string, std::string_view> cases[] = {
      {"", "unknown DID method"},
      {"did:web:example.org", "unknown DID method"},
      {"did:kelbrant:pack:1", "unknown DID method"},
      {"did:kelbrant:group:", "invalid did:kelbrant id segment"},
      {"did:kelbrant:group:+", "invalid did:kelbrant id segment"},
      {"did:kelbrant:group:-1", "invalid did:kelbrant id segment"},
      {"did:kelbrant:group:1 ", "invalid did:kelbrant id segment"},
      {"did:kelbrant:content:18446744073709551616", "invalid did:kelbrant id segment"},
      {"did:key:", "invalid did:key value"},
      {"did:key:u" + key.substr(9), "invalid did:key value"},
      {key + "1", "invalid did:key value"},
      {key.substr(0, key.size() - 1), "invalid did:key value"},
      {key.substr(0, key.size() - 1) + "0", "invalid did:key value"},
      // Another kind of key, and bytes that are no point of the curve.
      {"did:key:z6LSkzxVagBX8fzFegos93GjWVSkdeQbkmEuxsQL5nw78pKu", "invalid did:key value"},
      {KelbrantDid::of_key({2}).to_text(), "invalid did:key value"}};
  for (const auto& [text, problem] : cases) {
    EXPECT_EQ(error_text(KelbrantDid::parse(text)), problem) << text;
  }
}

}  // namespace
}  // namespace kelbrant::authz
