#include "inference/remote/testing/model_server.h"

#include <utility>

#include "inference/remote/http.h"

namespace kelbrant::inference {
namespace {

std::vector<std::string> command(std::vector<std::string> arguments) {
  // Debian's own Python has the packages that the server may need.
  arguments.insert(arguments.begin(),
                   {"/usr/bin/python3", "-B", KELBRANT_SOURCE_DIR "/tools/stand-in-models.py"});
  return arguments;
}

class FixedSubscription : public SubscriptionTokenSource {
 public:
  explicit FixedSubscription(std::string token) : token_(std::move(token)) {}
  Result<SubscriptionToken> snapshot(std::stop_token) override {
    return SubscriptionToken{token_, "account-1"};
  }

 private:
  const std::string token_;
};

}  // namespace

ModelServer::ModelServer(std::vector<std::string> arguments)
    : process_(ChildProcess::start(command(std::move(arguments)))) {
  constexpr std::string_view kListening = "listening on ";
  constexpr std::string_view kGrpc = "inference service on ";
  while (url_.empty()) {
    const auto line = process_.read_line();
    INVARIANT(line.has_value(), "the stand-in model server starts");
    if (line->starts_with(kListening)) url_ = line->substr(kListening.size());
    if (line->starts_with(kGrpc)) grpc_url_ = line->substr(kGrpc.size());
  }
}

void ModelServer::set_script(const Json& rules) const {
  const auto done = must(
      http::Client(std::nullopt).send({.url = url_ + "/stand-in/script", .body = to_text(rules)}));
  INVARIANT(done.status == 200, "the model server takes the script");
}

std::vector<Json> ModelServer::requests() const {
  const auto listed = must(http::Client(std::nullopt).send({.url = url_ + "/stand-in/requests"}));
  auto requests = parse_json(listed.body).value().get<std::vector<Json>>();
  for (Json& request : requests) {
    request["text"] = request["body"];
    if (auto body = parse_json(request["text"].get<std::string>())) request["body"] = *body;
  }
  return requests;
}

InferenceProfile ModelServer::profile(BackendKind kind) const {
  InferenceProfile profile{.id = url_ + " " + std::to_string(static_cast<int>(kind)),
                           .kind = kind,
                           .model = "stand-in-chat",
                           .capabilities = default_capabilities(kind),
                           .base_url = kind == BackendKind::kGrpcInference ? grpc_url_ : url_,
                           .api_key = "key-1"};
  if (kind == BackendKind::kWatsonx) profile.watsonx_project_id = "project-1";
  if (kind == BackendKind::kChatGptSubscription) {
    profile.subscription_auth = fixed_subscription("token-1");
  }
  return profile;
}

ProxyingModelServer::ProxyingModelServer(std::vector<std::string> arguments)
    : server_([&] {
        arguments.insert(arguments.end(), {"--ca", dir_ / "ca.pem"});
        return std::move(arguments);
      }()),
      proxy_("https_proxy", server_.url().c_str()),
      direct_("no_proxy", "127.0.0.1"),
      roots_("SSL_CERT_FILE", (dir_ / "ca.pem").c_str()) {}

std::shared_ptr<SubscriptionTokenSource> fixed_subscription(std::string access_token) {
  return std::make_shared<FixedSubscription>(std::move(access_token));
}

}  // namespace kelbrant::inference
