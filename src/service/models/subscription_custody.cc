#include "service/models/subscription_custody.h"

#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "base/text/text.h"
#include "base/threads/computing_turn.h"
#include "inference/remote/restraint.h"
#include "inference/remote/sign_in.h"

namespace kelbrant::service {
namespace {

using inference::InferError;
using inference::StoredTokens;
using inference::SubscriptionToken;
using std::chrono::steady_clock;

// How long to wait for the tokens of another node, if that has used the refresh token first.
constexpr std::chrono::milliseconds kOtherNodesHead{1000};
constexpr std::chrono::milliseconds kPoll{50};

// The pause between attempts to store new tokens. Calls go on without waiting for a meta leader.
constexpr std::chrono::seconds kSavePause{1};

class TokenSource final : public inference::SubscriptionTokenSource {
 public:
  TokenSource(std::shared_ptr<SubscriptionCustody> custody, std::string provider_id)
      : custody_(std::move(custody)), provider_id_(std::move(provider_id)) {}

  inference::Result<SubscriptionToken> snapshot(std::stop_token stop) override {
    return custody_->current_token(provider_id_, std::move(stop));
  }

 private:
  const std::shared_ptr<SubscriptionCustody> custody_;
  const std::string provider_id_;
};

std::unexpected<InferError> signed_out(const std::string& provider_id) {
  return fail(InferError::misconfigured(
      fmt::format("no ChatGPT session for provider {} — sign in again", quoted_text(provider_id))));
}

}  // namespace

std::shared_ptr<inference::SubscriptionTokenSource> SubscriptionCustody::token_source(
    std::string provider_id) {
  return std::make_shared<TokenSource>(shared_from_this(), std::move(provider_id));
}

inference::Result<SubscriptionToken> SubscriptionCustody::current_token(
    const std::string& provider_id, std::stop_token stop) {
  const std::optional<SignIn> stored = read_sign_in(provider_id);
  if (!stored) return signed_out(provider_id);
  if (is_fresh(stored->tokens)) return stored->tokens.snapshot();

  Renewal* renewal = nullptr;
  {
    const MutexLock lock(mutex_);
    renewal = &renewals_[provider_id];
    while (renewal->running) {
      if (stop.stop_requested()) return fail(InferError::backend("stopped"));
      ComputingTurn::pass_on();
      renewed_.wait_for(mutex_, kPoll);
    }
    renewal->running = true;
  }
  auto token = renew(provider_id, *renewal, stop);
  {
    const MutexLock lock(mutex_);
    renewal->running = false;
  }
  renewed_.notify_all();
  return token;
}

void SubscriptionCustody::save_unsaved() {
  const MutexLock lock(mutex_);
  for (auto& [provider_id, renewal] : renewals_) {  // from which nothing is ever removed
    if (renewal.running || !renewal.unsaved || steady_clock::now() < renewal.next_save) continue;
    renewal.running = true;
    {
      const MutexUnlock unlock(mutex_);
      save(provider_id, renewal);
    }
    renewal.running = false;
    renewed_.notify_all();
  }
}

inference::Result<SubscriptionToken> SubscriptionCustody::renew(const std::string& provider_id,
                                                                Renewal& renewal,
                                                                const std::stop_token& stop) {
  const std::optional<SignIn> stored = read_sign_in(provider_id);
  if (!stored) return signed_out(provider_id);
  if (is_fresh(stored->tokens)) return stored->tokens.snapshot();

  std::optional<SignIn>& unsaved = renewal.unsaved;
  if (unsaved && unsaved->sealed != stored->sealed) unsaved.reset();
  if (!unsaved || !is_fresh(unsaved->tokens)) {
    auto renewed = inference::refresh_sign_in(unsaved ? unsaved->tokens : stored->tokens);
    if (!renewed) {
      const auto other = await_other_sign_in(provider_id, stored->sealed, stop);
      if (other) return other->tokens.snapshot();
      return fail(std::move(renewed).error());
    }
    unsaved = SignIn{stored->sealed, std::move(*renewed)};
    renewal.next_save = steady_clock::now();
  }
  SubscriptionToken token = unsaved->tokens.snapshot();
  if (steady_clock::now() >= renewal.next_save) save(provider_id, renewal);
  return token;
}

void SubscriptionCustody::save(const std::string& provider_id, Renewal& renewal) const {
  const StoredTokens& tokens = renewal.unsaved->tokens;
  bool superseded = false;
  const auto saved = config_->change(
      0, [&](const pb::LlmConfig& config, uint64_t base_version) -> edge::Result<pb::MetaCommand> {
        const Bytes* const stored = config.sealed_keys.get(provider_id);
        superseded = !stored || *stored != renewal.unsaved->sealed;
        if (superseded) return fail(edge::failed_precondition("another sign-in was stored"));
        auto sealed = config_->sealer()->seal_secret(tokens.to_bytes());
        if (!sealed) {
          return fail(edge::failed_precondition(
              "keyring has no active key yet — cannot seal ChatGPT tokens"));
        }
        return pb::MetaCommand::set_chatgpt_tokens({.provider_id = provider_id,
                                                    .sealed_tokens = std::move(*sealed),
                                                    .base_version = base_version,
                                                    .email = tokens.email,
                                                    .plan = tokens.plan});
      });
  if (saved || superseded) {
    renewal.unsaved.reset();
    return;
  }
  log_line("kelbrant: chatgpt token refresh persist failed for provider {}: {}",
           quoted_text(provider_id), saved.error().text);
  renewal.next_save = steady_clock::now() + kSavePause;
}

std::optional<SubscriptionCustody::SignIn> SubscriptionCustody::read_sign_in(
    const std::string& provider_id) const {
  const auto config = config_->read();
  const Bytes* const sealed = config ? config->sealed_keys.get(provider_id) : nullptr;
  const auto bytes = sealed ? config_->sealer()->unseal_secret(*sealed) : std::nullopt;
  if (!bytes) return std::nullopt;
  auto tokens = StoredTokens::from_bytes(*bytes);
  if (!tokens) return std::nullopt;
  return SignIn{*sealed, std::move(*tokens)};
}

std::optional<SubscriptionCustody::SignIn> SubscriptionCustody::await_other_sign_in(
    const std::string& provider_id, const Bytes& than, const std::stop_token& stop) const {
  const auto deadline = steady_clock::now() + kOtherNodesHead;
  while (true) {
    std::optional<SignIn> stored = read_sign_in(provider_id);
    if (!stored) return std::nullopt;
    if (stored->sealed != than && is_fresh(stored->tokens)) return stored;
    if (steady_clock::now() >= deadline) return std::nullopt;
    if (!inference::sleep_unless_stopped(stop, steady_clock::now() + kPoll)) return std::nullopt;
  }
}

bool SubscriptionCustody::is_fresh(const StoredTokens& tokens) const {
  return !tokens.expired(clock_.now_ms() / 1000);
}

}  // namespace kelbrant::service
