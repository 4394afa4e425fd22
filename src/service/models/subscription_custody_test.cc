#include "service/models/subscription_custody.h"

#include <atomic>
#include <vector>

#include "base/testing/manual_clock.h"
#include "base/threads/thread.h"
#include "inference/remote/testing/model_server.h"
#include "meta/testing/test_meta_group.h"

namespace kelbrant::service {
namespace {

using inference::StoredTokens;
using testing::HasSubstr;

class SubscriptionCustodyTest : public testing::Test {
 protected:
  SubscriptionCustodyTest() {
    group_.state.apply(pb::MetaCommand::rotate_node_key({.key_id = 1, .key = Bytes(32, 'k')}));
    group_.state.apply(pb::MetaCommand::upsert_provider(
        {.provider = pb::Provider{.id = "p", .kind = pb::ProviderKind::kChatgptSubscription}}));
  }

  // As a sign-in, or another node, would.
  void store(std::string access_token, std::string refresh_token, int64_t seconds_left) {
    const StoredTokens tokens{.access_token = std::move(access_token),
                              .refresh_token = std::move(refresh_token),
                              .account_id = "account-1",
                              .expires_at = now_s() + seconds_left};
    must(group_.propose(pb::MetaCommand::set_chatgpt_tokens(
        {.provider_id = "p",
         .sealed_tokens = *config_->sealer()->seal_secret(tokens.to_bytes())})));
  }

  std::string token() {
    const auto token = custody_->current_token("p", {});
    return token ? token->access_token : token.error().reason();
  }
  size_t renewals() const { return issuer_->requests().size(); }
  int64_t now_s() const { return Clock::system().now_ms() / 1000; }

  const inference::ProxyingModelServer issuer_;
  meta::TestMetaGroup group_;
  const std::shared_ptr<const ModelConfig> config_ =
      std::make_shared<const ModelConfig>(group_.handle());
  const std::shared_ptr<SubscriptionCustody> custody_ =
      std::make_shared<SubscriptionCustody>(config_);
};

TEST_F(SubscriptionCustodyTest, RenewsFiveMinutesBeforeTheEnd) {
  EXPECT_EQ(token(), "no ChatGPT session for provider \"p\" — sign in again");
  ManualClock clock;
  const auto custody = std::make_shared<SubscriptionCustody>(config_, clock);
  const int64_t clock_s = clock.now_ms() / 1000;
  store("old", "r-1", clock_s + 301 - now_s());
  EXPECT_EQ(must(custody->current_token("p", {})).access_token, "old");
  EXPECT_EQ(renewals(), 0);
  clock.advance(std::chrono::seconds(1));
  EXPECT_NE(must(custody->current_token("p", {})).access_token, "old");
  EXPECT_EQ(renewals(), 1);
  EXPECT_EQ(issuer_->requests()[0]["body"]["refresh_token"], "r-1");
  EXPECT_EQ(must(config_->read()).providers.at(0).chatgpt_email, "ada@example.org");
}

TEST_F(SubscriptionCustodyTest, SpendsEachRefreshTokenOnce) {
  std::atomic<bool> done = false;
  Thread writer("writer", [&] {
    while (!done) must(group_.propose(pb::MetaCommand::clear_role({.role = "extractor"})));
  });
  for (int round = 0; round < 3; ++round) {
    store("old", "r-" + std::to_string(round), 0);
    std::atomic<int> served = 0;
    {
      std::vector<Thread> callers;
      for (int i = 0; i < 20; ++i) {
        callers.emplace_back("caller", [&] { served += token().size() > 100; });
      }
    }
    EXPECT_EQ(served, 20);
  }
  done = true;
  writer.join();
  EXPECT_EQ(renewals(), 3);
}

TEST_F(SubscriptionCustodyTest, KeepsWhatCannotBeStoredYet) {
  store("old", "r-1", 0);
  group_.fail_with("no leader");
  const std::string renewed = token();
  EXPECT_EQ(token(), renewed);
  EXPECT_EQ(renewals(), 1);
  group_.fail_with(std::nullopt);
  // It is stored without another call, for the other nodes and the next start.
  const auto another = std::make_shared<SubscriptionCustody>(config_);
  const auto is_stored = [&] {
    custody_->save_unsaved();
    const pb::LlmConfig config = must(config_->read());
    const Bytes stored = *config_->sealer()->unseal_secret(config.sealed_keys.at("p"));
    return must(StoredTokens::from_bytes(stored)).access_token == renewed;
  };
  EXPECT_TRUE(eventually(is_stored));
  EXPECT_EQ(must(another->current_token("p", {})).access_token, renewed);
  EXPECT_EQ(renewals(), 1);
}

TEST_F(SubscriptionCustodyTest, TakesWhatAnotherNodeHasRenewed) {
  store("old", "r-1", 0);
  token();
  // The other node was first with the same token, and its result arrives a little later.
  store("old", "r-1", 0);
  issuer_->set_script({{{"route", "sign_in"}, {"delay", 1}}});
  std::string seen;
  Thread caller("caller", [&] { seen = token(); });
  ASSERT_TRUE(eventually([&] { return renewals() == 2; }));
  store("theirs", "r-2", 3600);
  caller.join();
  EXPECT_EQ(seen, "theirs");

  store("old", "r-1", 0);
  EXPECT_THAT(token(), HasSubstr("chatgpt token refresh: HTTP 400 Bad Request"));
}

}  // namespace
}  // namespace kelbrant::service
