// A call with an invocation, to test a gate or a service without a server.

#pragma once

#include <string>
#include <string_view>

#include "authz/proofs/invocation.h"
#include "base/text/base64.h"
#include "edge/call.h"

namespace kelbrant::authz {

class PlainCall final : public edge::Call {
 public:
  PlainCall(std::string_view path, ByteView invocation) : path_(path) {
    metadata_.add(kInvocationKey, to_base64(invocation));
  }

  std::string_view path() const override { return path_; }
  const edge::Metadata& metadata() const override { return metadata_; }
  const edge::Peer& peer() const override { return peer_; }
  bool cancelled() const override { return false; }
  bool sleep_for(std::chrono::nanoseconds) override { return true; }
  const std::shared_ptr<Account>& account() const override { return account_; }
  edge::Result<> keep(uint64_t) override { return {}; }
  bool begin_anew() override { return false; }
  std::stop_token stop_token() override { return {}; }

 private:
  const std::string path_;
  edge::Metadata metadata_;
  const edge::Peer peer_;
  const std::shared_ptr<Account> account_;
};

}  // namespace kelbrant::authz
