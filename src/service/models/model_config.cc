#include "service/models/model_config.h"

#include <utility>

#include <fmt/core.h>

#include "meta/llm_config.h"
#include "meta/meta_keyring.h"
#include "meta/newest_state.h"

namespace kelbrant::service {
namespace {

Error unreadable(const Error& error) {
  return error.within("the LLM configuration cannot be read");
}

}  // namespace

edge::Status stale_version(uint64_t current) {
  return edge::aborted(
      fmt::format("stale base_version; the current config version is {}", current));
}

ModelConfig::ModelConfig(std::shared_ptr<const meta::MetaGroup> meta)
    : meta_(std::move(meta)),
      sealer_(meta_ ? std::make_shared<authz::MetaKeyringSealer>(
                          std::make_shared<meta::MetaKeyring>(meta_->store))
                    : nullptr) {}

edge::Result<pb::LlmConfig> ModelConfig::read() const {
  if (!meta_) return pb::LlmConfig();
  rivize::Txn txn = meta_->store->begin();
  auto config = meta::read_llm_config(txn, *meta_->store);
  if (!config) return fail(unreadable(config.error()));
  return std::move(*config).value_or(pb::LlmConfig());
}

edge::Result<pb::LlmConfig> ModelConfig::read_newest() const {
  TRY(meta::catch_up(meta_.get()));
  return read();
}

uint64_t ModelConfig::latest() const {
  if (!meta_) return 0;
  rivize::Txn txn = meta_->store->begin();
  return meta::read_llm_config_version(txn, *meta_->store).value_or(0);
}

edge::Result<uint64_t> ModelConfig::propose(const pb::MetaCommand& command) const {
  if (!meta_) {
    return fail(edge::failed_precondition(
        "this node hosts no meta group; LLM configuration cannot be recorded here"));
  }
  const pb::MetaReply reply = TRY(meta::propose(*meta_, "propose failed", command));
  if (const pb::Conflict* const conflict = reply.reply.conflict()) {
    return fail(stale_version(conflict->current_version));
  }
  rivize::Txn txn = meta_->store->begin();
  const auto version = meta::read_llm_config_version(txn, *meta_->store);
  if (!version) return fail(unreadable(version.error()));
  return *version;
}

edge::Result<uint64_t> ModelConfig::change(uint64_t base_version, MakeCommand make) const {
  return meta::change_newest(meta_.get(), base_version, [&]() -> edge::Result<uint64_t> {
    const pb::LlmConfig config = TRY(read());
    return propose(TRY(make(config, base_version != 0 ? base_version : config.version)));
  });
}

}  // namespace kelbrant::service
