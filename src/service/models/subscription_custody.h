// Keeps the sign-ins of ChatGPT subscriptions usable. Their tokens lie sealed in the cluster's
// configuration, where every node finds them, and are renewed shortly before they run out.
//
// A refresh token works only once. If the tokens that it was exchanged for are lost, the user has
// to sign in again. So one renewal runs at a time for each provider, always with the newest tokens,
// and new ones that could not be stored yet are kept here until they are.

#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/threads/mutex.h"
#include "inference/model/profile.h"
#include "inference/remote/subscription.h"
#include "service/models/model_config.h"

namespace kelbrant::service {

// A node has one. Any thread may use it.
class SubscriptionCustody : public std::enable_shared_from_this<SubscriptionCustody> {
 public:
  explicit SubscriptionCustody(std::shared_ptr<const ModelConfig> config,
                               Clock& clock = Clock::system())
      : config_(std::move(config)), clock_(clock) {}

  // For the profiles of this provider.
  std::shared_ptr<inference::SubscriptionTokenSource> token_source(std::string provider_id);

  // A token that is valid for some minutes. If it has to be renewed, this waits.
  inference::Result<inference::SubscriptionToken> current_token(const std::string& provider_id,
                                                                std::stop_token stop);

  // Tries again to store renewed tokens. To be called now and then, as a node that stops with
  // unsaved ones leaves a sign-in that is used up.
  void save_unsaved();

 private:
  struct SignIn {
    Bytes sealed;  // as they are stored
    inference::StoredTokens tokens;
  };

  struct Renewal {
    bool running = false;
    // The renewed tokens, until they are stored. `sealed` is still the sign-in that they replace.
    std::optional<SignIn> unsaved;
    std::chrono::steady_clock::time_point next_save;
  };

  std::optional<SignIn> read_sign_in(const std::string& provider_id) const;
  std::optional<SignIn> await_other_sign_in(const std::string& provider_id, const Bytes& than,
                                            const std::stop_token& stop) const;
  inference::Result<inference::SubscriptionToken> renew(const std::string& provider_id,
                                                        Renewal& renewal,
                                                        const std::stop_token& stop);
  void save(const std::string& provider_id, Renewal& renewal) const;
  bool is_fresh(const inference::StoredTokens& tokens) const;

  const std::shared_ptr<const ModelConfig> config_;
  Clock& clock_;

  Mutex mutex_;
  CondVar renewed_;
  // The thread that has set `running` uses the other members of that `Renewal` without the lock.
  std::map<std::string, Renewal> renewals_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::service
