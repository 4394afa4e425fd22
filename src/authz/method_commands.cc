#include "authz/method_commands.h"

#include <algorithm>
#include <functional>
#include <map>
#include <span>
#include <string>

#include <fmt/format.h>

namespace kelbrant::authz {
namespace {

constexpr std::string_view kPackage = "/kelbrant.v1.";

struct Row {
  std::string_view method;
  std::string_view command;
};

struct Service {
  std::string_view name;
  std::span<const Row> rows;
};

constexpr Row kMemory[] = {
    {"AddEpisode", "/memory/write/episode"},
    {"AddDocument", "/memory/write/document"},
    {"BeginPossessionProof", "/memory/possess"},
    {"CompletePossessionProof", "/memory/possess"},
    {"Feedback", "/memory/search"},
    {"GetSessionBuffer", "/memory/read/context"},
    {"GetMemoryContext", "/memory/read/context"},
    {"Subscribe", "/memory/search"},
    {"Unsubscribe", "/memory/search"},
    {"WhereLeftOff", "/memory/search"},
    {"UpsertTree", "/memory/goal/write"},
    {"AddChild", "/memory/goal/write"},
    {"GetTree", "/memory/goal"},
    {"ListConflicts", "/memory/search"},
    {"TriggerDream", "/memory/dream/trigger"},
    {"GetDreamStatus", "/memory/dream/status"},
    {"UpsertGoal", "/memory/goal/write"},
    {"UpdateGoalStatus", "/memory/goal/write"},
    {"ListGoals", "/memory/goal"},
    {"CreateSession", "/memory/write"},
    {"CloseSession", "/memory/write"},
    {"FindProcedures", "/memory/procedure"},
    {"ReportProcedureOutcome", "/memory/procedure/report"},
};

constexpr Row kQuery[] = {
    {"ExecuteCypher", "/memory"},
    {"Search", "/memory/search"},
    {"Generate", "/inference/generate"},
};

constexpr Row kPack[] = {
    {"ExportPack", "/memory/pack/export"},
    {"InspectPack", "/memory/pack/read"},
    {"InstallPack", "/memory/pack/install"},
    {"InstallPackFromUrl", "/memory/pack/install"},
    {"GetPack", "/memory/pack/read"},
    {"ListPacks", "/memory/pack/read"},
    {"RemovePack", "/memory/pack/delete"},
    {"MountPack", "/memory/pack/mount"},
    {"UnmountPack", "/memory/pack/mount"},
    {"ListMounts", "/memory/pack/read"},
    {"DiffPacks", "/memory/pack/read"},
    {"PrepareMountUpdate", "/memory/pack/mount"},
    {"ConfirmMountUpdate", "/memory/pack/mount"},
    {"ForkPack", "/memory/pack/fork"},
};

// Every other method of this service needs exactly "/admin".
constexpr std::string_view kAdminMethods = "/kelbrant.v1.AdminService/";
constexpr Row kAdmin[] = {
    {"Revoke", "/admin/revoke"},
    {"RotateNodeKey", "/admin/keys"},
    {"ListReviewers", "/admin"},
};

constexpr Row kAdminInspect[] = {
    {"GetClusterStatus", "/admin"},
    {"GetRoutingTable", "/admin"},
    {"ListGroups", "/admin"},
    {"GetMemoryOverview", "/admin"},
    {"GetGroupStats", "/admin"},
    {"GetPerformanceMetrics", "/admin"},
    {"GetMemoryOps", "/admin"},
    {"GetMemoryOpTrace", "/admin"},
    {"GetPipelineStatus", "/admin"},
    {"GetConfigPropagation", "/admin"},
    {"ListEnrichmentCheckpoints", "/admin"},
    {"GetStoreOverview", "/admin"},
    {"InspectPostings", "/admin"},
};

constexpr Row kLog[] = {
    {"GetLogs", "/admin"},        {"StreamLogs", "/admin"},        {"GetLogEvent", "/admin"},
    {"ClearLogs", "/admin/logs"}, {"TruncateLogs", "/admin/logs"},
};

constexpr Row kLlmConfig[] = {
    {"GetLlmConfig", "/admin"},
    {"GetEmbedderStatus", "/admin"},
    {"GetRerankerStatus", "/admin"},
    {"UpsertProvider", "/admin/llm"},
    {"RemoveProvider", "/admin/llm"},
    {"SyncProviderModels", "/admin/llm"},
    {"SetModelAllowed", "/admin/llm"},
    {"AssignRole", "/admin/llm"},
    {"ClearRole", "/admin/llm"},
    {"SetEmbedder", "/admin/llm"},
    {"CompleteChatGptLogin", "/admin/llm"},
    {"GetLlmUsage", "/admin"},
    {"DetectStructuredMode", "/admin/llm"},
};

constexpr Row kPrompt[] = {
    {"ListPrompts", "/admin"},          {"GetPrompt", "/admin"},           {"RunPrompt", "/admin"},
    {"UpdatePrompt", "/admin/prompts"}, {"ResetPrompt", "/admin/prompts"},
};

constexpr Row kSettings[] = {
    {"GetSettings", "/admin"},
    {"UpdateSetting", "/admin/settings"},
};

constexpr Service kServices[] = {
    {"MemoryService", kMemory},
    {"QueryService", kQuery},
    {"PackService", kPack},
    {"AdminService", kAdmin},
    {"AdminInspectService", kAdminInspect},
    {"LogService", kLog},
    {"LlmConfigService", kLlmConfig},
    {"PromptService", kPrompt},
    {"SettingsService", kSettings},
};

using Table = std::map<std::string, RequiredCommand, std::less<>>;

Table make_table() {
  Table table;
  for (const Service& service : kServices) {
    for (const Row& row : service.rows) {
      table.emplace(fmt::format("{}{}/{}", kPackage, service.name, row.method),
                    RequiredCommand{Command::of(row.command)});
    }
  }
  return table;
}

}  // namespace

const RequiredCommand* command_for_method(std::string_view path) {
  static const Table kTable = make_table();
  static const RequiredCommand kAnyOtherAdminMethod{Command::of("/admin"), true};
  const auto found = kTable.find(path);
  if (found != kTable.end()) return &found->second;
  return path.starts_with(kAdminMethods) && path.size() > kAdminMethods.size()
             ? &kAnyOtherAdminMethod
             : nullptr;
}

bool concerns_cluster(const Command& command) {
  static const Command kClusterWide[] = {Command::of("/admin"), Command::of("/inference")};
  return std::ranges::any_of(kClusterWide,
                             [&](const Command& wide) { return command.starts_with(wide); });
}

edge::Result<> check_reach(const RequiredCommand& required, const KelbrantDid& subject,
                           const PinnedPacks& packs) {
  static const Command kAboutPacks = Command::of("/memory/pack");
  const KelbrantDid cluster = KelbrantDid::of_group(uint64_t{0});
  if (concerns_cluster(required.command) && subject != cluster) {
    return fail(edge::permission_denied(
        fmt::format("{} concerns the whole cluster, so its subject must be {}",
                    required.command.text(), cluster.to_text())));
  }
  if (!packs.empty() && !required.command.starts_with(kAboutPacks)) {
    return fail(edge::permission_denied(
        "a capability that is pinned to packs is good only for the methods about packs"));
  }
  return {};
}

edge::Status not_authorized(const Command& invoked, std::string_view required) {
  return edge::permission_denied(fmt::format(
      "invocation command {} does not authorize this RPC (requires {})", invoked.text(), required));
}

}  // namespace kelbrant::authz
