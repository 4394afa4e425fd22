// The sign-in server of ChatGPT subscriptions: gives out tokens for the code that a browser has
// brought, and new ones before those run out. Neither call can be stopped halfway: what it has sent
// works only once, so its answer must not get lost.

#pragma once

#include <string>
#include <string_view>

#include "inference/remote/subscription.h"

namespace kelbrant::inference {

// Also the browser's part of the sign-in needs these two.
inline constexpr std::string_view kSignInIssuer = "https://auth.openai.com";
inline constexpr std::string_view kSignInClientId = "app_EMoamEEZ73f0CkXaXp7hrann";

// What the browser has brought. It can be exchanged only once.
struct SignInCode {
  std::string code;
  std::string verifier;
  std::string redirect_uri;
};
Result<StoredTokens> exchange_sign_in_code(const SignInCode& code);

// This uses up the refresh token of `tokens`. Fields that the answer leaves out stay as they were.
Result<StoredTokens> refresh_sign_in(const StoredTokens& tokens);

}  // namespace kelbrant::inference
