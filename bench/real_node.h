// A `kelbrant serve` in a process of its own, which the benchmark calls as a client would.

#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/testing/child_process.h"
#include "base/testing/test.h"
#include "edge/listener.h"
#include "wire/client/channel.h"
#include "wire/pb/llm_config.h"
#include "wire/pb/memory.h"

namespace kelbrant::bench {

// An address that is free now. Another program may take it before the node does.
inline std::string free_address() { return must(edge::Listener::bind("127.0.0.1:0")).address(); }

// The program that was built with this benchmark.
inline std::string kelbrant() {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() /
         "bin/kelbrant";
}

class RealNode {
 public:
  // Starts the node, and waits until it can be called.
  explicit RealNode(const std::string& dir, std::vector<std::string> flags = {},
                    std::string address = free_address())
      : address_(std::move(address)),
        command_{kelbrant(), "serve", "--no-ui", "--data-dir", dir, "--listen", address_} {
    command_.insert(command_.end(), flags.begin(), flags.end());
    start();
  }

  void start() {
    using namespace std::chrono_literals;
    process_.reset(new ChildProcess(ChildProcess::start(command_)));
    while (true) {
      // A new channel each time, since a failed one waits before it connects again.
      channel_.emplace(address_);
      const auto goals =
          channel_->call(pb::MemoryService::kListGoals, {.group_id = "g"}, {.timeout = 5s});
      // An error with details is also an answer: it names the leader.
      if (goals || !goals.error().details.empty()) return;
      std::this_thread::sleep_for(10ms);
    }
  }

  void kill() { process_->kill(); }

  const wire::Channel& channel() const { return *channel_; }
  pid_t pid() const { return process_->pid(); }

 private:
  const std::string address_;
  std::vector<std::string> command_;
  std::unique_ptr<ChildProcess> process_;
  std::optional<wire::Channel> channel_;
};

// Repeats a call until it succeeds, since a change of the configuration takes a moment to apply.
inline void patiently(const auto& call) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (true) {
    const auto answer = call();
    if (answer) return;
    if (std::chrono::steady_clock::now() > end) fatal(answer.error().message());
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
}

// Gives every role of enrichment to the models of one provider.
inline void connect_models(const wire::Channel& node, const std::string& url) {
  using Service = pb::LlmConfigService;
  patiently([&] {
    return node.call(Service::kUpsertProvider,
                     {.provider = pb::Provider{.id = "instant",
                                               .kind = pb::ProviderKind::kOpenaiCompat,
                                               .base_url = url},
                      .clear_key = true});
  });
  patiently([&] {
    return node.call(Service::kSetModelAllowed,
                     {.provider_id = "instant", .model_id = "chat", .allowed = true});
  });
  for (const char* role :
       {"extractor", "reflexion", "resolver", "summarizer", "temporal", "invalidator"}) {
    patiently([&] {
      return node.call(Service::kAssignRole,
                       {.role = role, .provider_id = "instant", .model_id = "chat"});
    });
  }
  patiently([&] {
    return node.call(Service::kSetEmbedder,
                     {.embedder = pb::EmbedderConfig{.kind = pb::EmbedderKind::kRemote,
                                                     .provider_id = "instant",
                                                     .model_id = "embed",
                                                     .dim = 256}});
  });
}

}  // namespace kelbrant::bench
