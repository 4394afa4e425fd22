// The stand-in model server of tools/, running for one test on a port of its own.

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/testing/child_process.h"
#include "base/testing/scoped_env.h"
#include "base/testing/test.h"
#include "inference/model/json.h"
#include "inference/model/profile.h"

namespace kelbrant::inference {

class ModelServer {
 public:
  // The further arguments are the program's.
  explicit ModelServer(std::vector<std::string> arguments = {});

  const std::string& url() const { return url_; }
  const std::string& grpc_url() const { return grpc_url_; }  // with "--grpc"

  // The rules are as the program describes them.
  void set_script(const Json& rules) const;

  // What it was asked so far, oldest first, with the body of each as JSON where it is, and as it
  // came as "text".
  std::vector<Json> requests() const;

  // A profile of the dialect, at this server, with the key "key-1".
  InferenceProfile profile(BackendKind kind) const;

 private:
  ChildProcess process_;
  std::string url_;
  std::string grpc_url_;
};

// A model server that also answers for the providers' fixed addresses, to this whole process.
class ProxyingModelServer {
 public:
  explicit ProxyingModelServer(std::vector<std::string> arguments = {});
  const ModelServer* operator->() const { return &server_; }

 private:
  TempDir dir_;
  ModelServer server_;
  ScopedEnv proxy_;
  ScopedEnv direct_;
  ScopedEnv roots_;
};

// Always the same token.
std::shared_ptr<SubscriptionTokenSource> fixed_subscription(std::string access_token);

}  // namespace kelbrant::inference
