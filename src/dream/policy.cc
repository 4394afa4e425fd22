#include "dream/policy.h"

#include <utility>

#include "meta/rows.h"

namespace kelbrant::dream {

DreamPolicies::DreamPolicies(std::shared_ptr<const meta::MetaGroup> meta,
                             std::shared_ptr<const settings::Resolver> settings)
    : meta_(std::move(meta)), settings_(std::move(settings)) {}

Result<DreamPolicy> DreamPolicies::find(std::string_view group_id) const {
  if (meta_) {
    const storage::Store& store = *meta_->store;
    rivize::Txn txn = store.begin();
    TRY(meta::require_all_rows(txn, store));
    if (const auto stored = TRY(meta::read_group_policy(txn, store, group_id))) {
      return DreamPolicy{.is_immutable = stored->mutability != pb::DreamMutability::kMutable,
                         .budget = stored->budget};
    }
  }
  const uint64_t budget = settings_->get_u64("dream.default_budget");
  return DreamPolicy{.is_immutable = budget == 0, .budget = budget};
}

}  // namespace kelbrant::dream
