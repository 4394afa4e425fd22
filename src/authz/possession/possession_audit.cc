#include "authz/possession/possession_audit.h"

#include <string>
#include <string_view>
#include <utility>

#include "base/log.h"
#include "base/text/base64.h"
#include "base/text/hex.h"

namespace kelbrant::authz {
namespace {

struct Rendering {
  std::string_view level;
  std::string_view outcome;
};

Rendering rendering(AuditOutcome outcome) {
  switch (outcome) {
    case AuditOutcome::kBeginAdmitted:
      return {"INFO", "BeginAdmitted"};
    case AuditOutcome::kBeginThrottled:
      return {"WARN", "BeginThrottled"};
    case AuditOutcome::kProofVerified:
      return {"INFO", "ProofVerified"};
    case AuditOutcome::kProofFailed:
      return {"WARN", "ProofFailed"};
  }
  std::unreachable();
}

}  // namespace

void StderrAudit::record(const AuditRecord& record) {
  const auto [level, outcome] = rendering(record.outcome);
  const std::string grant =
      record.grant_cid.empty() ? "" : " grant_cid=" + to_base64(record.grant_cid);
  log_line("possession-audit level={} outcome={} client_did={} content_id_prefix={} ts_us={}{}",
           level, outcome, record.client_did, to_hex(ByteView(record.content_id).substr(0, 8)),
           record.ts_us, grant);
}

}  // namespace kelbrant::authz
