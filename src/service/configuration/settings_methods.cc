// The settings of a running node: the whole catalog, and changes to what is editable.

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/text/text.h"
#include "meta/newest_state.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "settings/new_value.h"
#include "settings/registry.h"
#include "settings/resolver.h"
#include "wire/pb/settings.h"

namespace kelbrant::service {
namespace {

using settings::Resolver;
using settings::SettingDef;

pb::Setting describe(const SettingDef& row, const Resolver& resolver) {
  Resolver::Display current = resolver.resolve_display(row);
  return {.key = std::string(row.key),
          .category = std::string(category_of(row).name),
          .description = std::string(row.description),
          .value_type = std::string(token(row.value_type)),
          .scope = std::string(scope_of(row)),
          .editable = row.editable,
          .default_value = std::string(row.default_value),
          .env_var = row.env_var ? row.env_var : "",
          .current_value = std::move(current.value),
          .source = std::string(current.source),
          .constraints = rendered_constraints(row),
          .unit = std::string(unit(row.value_type))};
}

class Settings {
 public:
  Settings(std::shared_ptr<Resolver> resolver, std::shared_ptr<const meta::MetaGroup> meta)
      : resolver_(std::move(resolver)), meta_(std::move(meta)) {}

  pb::SettingsCatalog catalog() const {
    std::vector<const SettingDef*> rows;
    for (const SettingDef& row : settings::all_settings()) rows.push_back(&row);
    std::ranges::sort(rows, {}, [](const SettingDef* row) {
      return std::pair(category_of(*row).place, row->key);
    });
    pb::SettingsCatalog catalog;
    for (const SettingDef* row : rows) catalog.settings.push_back(describe(*row, *resolver_));
    return catalog;
  }

  edge::Result<pb::UpdateSettingResponse> update(const pb::UpdateSettingRequest& request) const {
    const SettingDef* const row = settings::find_setting(request.key);
    const std::string key = quoted_text(request.key);
    TRY(require(row != nullptr, fmt::format("unknown setting {}", key)));
    TRY(require(row->editable, fmt::format("setting {} is not runtime-editable", key)));
    std::string value;
    if (!request.reset) {
      auto normalised = settings::normalised_value(*row, trim_white_space(request.value));
      if (!normalised) return fail(edge::invalid_argument(normalised.error().message()));
      value = std::move(*normalised);
    }

    pb::UpdateSettingResponse response;
    if (meta_) {
      response.epoch = TRY(set_in_cluster(request, std::move(value)));
      response.scope = "cluster_wide";
    } else {
      if (request.reset) {
        resolver_->clear_node(row->key);
      } else {
        resolver_->set_node(row->key, std::move(value));
      }
      response.scope = "node_local_runtime";
    }
    response.applied_value = resolver_->resolve_display(*row).value;
    return response;
  }

 private:
  // Returns the routing epoch after the change.
  edge::Result<uint64_t> set_in_cluster(const pb::UpdateSettingRequest& request,
                                        std::string value) const {
    const pb::MetaReply reply = TRY(meta::propose(
        *meta_, "propose SetSetting failed",
        pb::MetaCommand::set_setting(
            {.key = request.key, .value = std::move(value), .reset = request.reset})));
    const pb::Ack* const ack = reply.reply.ack();
    return ack ? ack->epoch : 0;
  }

  const std::shared_ptr<Resolver> resolver_;
  const std::shared_ptr<const meta::MetaGroup> meta_;
};

}  // namespace

void settings_methods(const Collaborators& node, edge::Routes& routes) {
  const Settings settings(node.settings, node.meta);
  routes.add(pb::SettingsService::kGetSettings,
             [settings](const edge::Call&, const auto&) -> edge::Result<pb::SettingsCatalog> {
               return settings.catalog();
             });
  routes.add(
      pb::SettingsService::kUpdateSetting,
      [settings](const edge::Call&, const auto& request) { return settings.update(request); });
}

}  // namespace kelbrant::service
