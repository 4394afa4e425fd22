#include "inference/remote/subscription.h"

#include "base/testing/test.h"
#include "base/text/base64.h"
#include "inference/remote/event_stream.h"

namespace kelbrant::inference {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(EventStream, ReadsTheSameHoweverTheBytesArrive) {
  const std::string text =
      ": a comment\nevent: x\ndata: one\n\ndata:two\r\ndata: more\r\n\r\nid: 7\n\ndata: "
      "{}\r\rdata: cut";
  for (size_t piece = 1; piece <= text.size(); ++piece) {
    EventStream events;
    std::vector<std::string> seen;
    for (size_t at = 0; at < text.size(); at += piece) {
      events.feed(std::string_view(text).substr(at, piece), [&](std::string_view data) {
        seen.emplace_back(data);
        return true;
      });
    }
    EXPECT_THAT(seen, ElementsAre("one", "two\nmore", "{}")) << piece;
  }
}

TEST(StoredTokens, SurviveStorage) {
  const StoredTokens tokens{.id_token = "i",
                            .access_token = "a",
                            .refresh_token = "r",
                            .account_id = "n",
                            .plan = "plus",
                            .email = "ada@example.org",
                            .expires_at = 1000};
  const std::string bytes = tokens.to_bytes();
  EXPECT_TRUE(bytes.starts_with(R"({"id_token":"i","access_token":"a","refresh_token":"r")"));
  EXPECT_EQ(must(StoredTokens::from_bytes(bytes)).to_bytes(), bytes);
  for (const std::string_view broken : {R"({"access_token":"secret"})", R"("secret)"}) {
    EXPECT_THAT(error_text(StoredTokens::from_bytes(broken)), Not(HasSubstr("secret")));
  }
  EXPECT_FALSE(tokens.expired(699));
  EXPECT_TRUE(tokens.expired(700));
  EXPECT_TRUE(StoredTokens().expired(0));
}

TEST(Jwt, TellsItsClaims) {
  const auto jwt = [](std::string_view payload) {
    std::string text = to_base64_unpadded(payload);
    for (char& c : text) c = c == '+' ? '-' : c == '/' ? '_' : c;
    return "head." + text + ".signature";
  };
  const auto claims =
      decode_id_token_claims(jwt(R"({"email":"ada@example.org?>~","https://api.openai.com/auth":)"
                                 R"({"chatgpt_account_id":"n","chatgpt_plan_type":"plus"}})"));
  ASSERT_TRUE(claims);
  EXPECT_EQ(claims->email, "ada@example.org?>~");
  EXPECT_EQ(claims->account_id, "n");
  EXPECT_EQ(claims->plan, "plus");
  EXPECT_EQ(decode_jwt_exp(jwt(R"({"exp":1234})")), 1234);
  for (const std::string& other : {std::string(), std::string("a.b"), std::string("a.!.c"),
                                   jwt("[]"), jwt(R"({"exp":"soon"})")}) {
    EXPECT_EQ(decode_jwt_exp(other), std::nullopt);
  }
}

}  // namespace
}  // namespace kelbrant::inference
