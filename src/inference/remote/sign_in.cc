#include "inference/remote/sign_in.h"

#include <utility>

#include <fmt/core.h>

#include "inference/model/json.h"
#include "inference/remote/http.h"

namespace kelbrant::inference {
namespace {

constexpr std::chrono::seconds kTimeout{120};

// `secrets` are removed from the server's error text, which may echo them.
Result<Json> ask_issuer(std::string_view context, http::Request request,
                        std::initializer_list<std::string_view> secrets) {
  request.url = fmt::format("{}/oauth/token", kSignInIssuer);
  auto response = http::Client(kTimeout).send(request);
  if (!response) return fail(http::transport_error(context, response.error()));
  if (response->status < 200 || response->status > 299) {
    for (const std::string_view secret : secrets) {
      response->body = http::redacted(response->body, secret);
    }
    return fail(http::status_error(context, response->status, response->body));
  }
  auto answer = parse_json(response->body);
  if (!answer) return fail(InferError::format(std::move(answer).error()));
  if (!answer->is_object()) {
    return fail(InferError::format(fmt::format("{}: the answer is no object", context)));
  }
  return std::move(*answer);
}

StoredTokens read_tokens(const Json& answer) {
  StoredTokens tokens{.id_token = text_at(answer, {"id_token"}).value_or(""),
                      .access_token = text_at(answer, {"access_token"}).value_or(""),
                      .refresh_token = text_at(answer, {"refresh_token"}).value_or("")};
  IdTokenClaims claims = decode_id_token_claims(tokens.id_token).value_or(IdTokenClaims());
  tokens.account_id = std::move(claims.account_id);
  tokens.plan = std::move(claims.plan);
  tokens.email = std::move(claims.email);
  tokens.expires_at = decode_jwt_exp(tokens.access_token).value_or(0);
  return tokens;
}

}  // namespace

Result<StoredTokens> exchange_sign_in_code(const SignInCode& code) {
  constexpr std::string_view kContext = "chatgpt token exchange";
  http::Request request{.headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                        .body = http::form({{"grant_type", "authorization_code"},
                                            {"code", code.code},
                                            {"redirect_uri", code.redirect_uri},
                                            {"client_id", kSignInClientId},
                                            {"code_verifier", code.verifier}})};
  const Json answer = TRY(ask_issuer(kContext, std::move(request), {code.code, code.verifier}));
  for (const std::string_view name : {"id_token", "access_token", "refresh_token"}) {
    if (text_at(answer, {name})) continue;
    return fail(InferError::format(fmt::format("{}: the answer has no {}", kContext, name)));
  }
  return read_tokens(answer);
}

Result<StoredTokens> refresh_sign_in(const StoredTokens& tokens) {
  constexpr std::string_view kContext = "chatgpt token refresh";
  const Json body{{"client_id", kSignInClientId},
                  {"grant_type", "refresh_token"},
                  {"refresh_token", tokens.refresh_token}};
  const Json answer = TRY(ask_issuer(kContext, {.body = to_text(body)}, {tokens.refresh_token}));
  StoredTokens fresh = read_tokens(answer);
  if (fresh.refresh_token.empty()) fresh.refresh_token = tokens.refresh_token;
  if (fresh.id_token.empty()) {
    fresh.id_token = tokens.id_token;
    fresh.account_id = tokens.account_id;
    fresh.plan = tokens.plan;
    fresh.email = tokens.email;
  }
  return fresh;
}

}  // namespace kelbrant::inference
