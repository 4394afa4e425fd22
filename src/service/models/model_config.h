// The cluster's configuration of language models as a node has it: which providers there are, with
// their sealed keys, and which model serves which role. Services change it through the meta group;
// the hydrator brings each change into use.

#pragma once

#include <cstdint>
#include <memory>

#include "authz/keys/meta_keyring_sealer.h"
#include "base/function_ref.h"
#include "edge/status.h"
#include "inference/role_registry.h"
#include "meta/meta_group.h"
#include "wire/pb/llm_config.h"

namespace kelbrant::service {

// ABORTED, for a change that was made for another version than the current one.
edge::Status stale_version(uint64_t current);

// Any thread may use it.
class ModelConfig final : public inference::ReplicatedConfigVersion {
 public:
  // Null: this node has no meta group, so nothing is configured, and nothing can be.
  explicit ModelConfig(std::shared_ptr<const meta::MetaGroup> meta);

  // Null without a meta group.
  const authz::MetaKeyringSealer* sealer() const { return sealer_.get(); }

  // Empty if nothing was ever configured. A row that cannot be read is an error, and never passes
  // for an empty configuration.
  edge::Result<pb::LlmConfig> read() const;

  // The same with all that was committed before the call, also through other nodes.
  edge::Result<pb::LlmConfig> read_newest() const;

  // 0 also if it cannot be read. Cheap enough to be asked all the time.
  uint64_t latest() const override;

  // Returns the version after the change, once this node has it. ABORTED if the command was made
  // from another version than the stored one.
  edge::Result<uint64_t> propose(const pb::MetaCommand& command) const;

  // A change that depends on what is stored: `make` gets the newest configuration, and its command
  // holds only for that version. If another change comes first, `make` runs again.
  // A `base_version` other than 0 is the version that the client expects: any other fails at once.
  using MakeCommand = FunctionRef<edge::Result<pb::MetaCommand>(const pb::LlmConfig& config,
                                                                uint64_t base_version)>;
  edge::Result<uint64_t> change(uint64_t base_version, MakeCommand make) const;

 private:
  const std::shared_ptr<const meta::MetaGroup> meta_;
  const std::shared_ptr<const authz::MetaKeyringSealer> sealer_;
};

}  // namespace kelbrant::service
