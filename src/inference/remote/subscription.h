// The sign-in of a ChatGPT subscription, as it is stored and as it goes with requests.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "inference/model/profile.h"
#include "inference/remote/http.h"

namespace kelbrant::inference {

inline constexpr std::string_view kCodexVersion = "0.144.1";

// Adds the headers of the subscription's command-line client, the only client that its backend
// serves.
void add_codex_headers(http::Request& request, const SubscriptionToken& token,
                       std::string_view accept);

struct StoredTokens {
  std::string id_token;
  std::string access_token;
  std::string refresh_token;
  std::string account_id;
  std::string plan;
  std::string email;
  int64_t expires_at = 0;  // of the access token, in seconds since the UNIX epoch; 0 if unknown

  // The error quotes nothing of the bytes.
  static Result<StoredTokens> from_bytes(ByteView bytes);
  std::string to_bytes() const;

  // Also true within five minutes before the access token expires.
  bool expired(int64_t now_s) const;
  SubscriptionToken snapshot() const { return {access_token, account_id}; }
};

struct IdTokenClaims {
  std::string email;
  std::string plan;
  std::string account_id;
};

// Both read the token's payload without checking its signature: the servers that get it do that.
std::optional<IdTokenClaims> decode_id_token_claims(std::string_view id_token);
std::optional<int64_t> decode_jwt_exp(std::string_view jwt);

}  // namespace kelbrant::inference
