// The audit log of possession proofs: who tried to prove that they hold which document.

#pragma once

#include <cstdint>
#include <string>

#include "base/bytes.h"

namespace kelbrant::authz {

enum class AuditOutcome : uint8_t { kBeginAdmitted, kBeginThrottled, kProofVerified, kProofFailed };

struct AuditRecord {
  std::string client_did;
  Bytes content_id;
  int64_t ts_us = 0;
  AuditOutcome outcome{};
  Bytes grant_cid;  // of the delegation that a verified proof has earned
};

// Any thread may call it.
class AuditSink {
 public:
  virtual ~AuditSink() = default;
  virtual void record(const AuditRecord& record) = 0;
};

// "possession-audit level=INFO outcome=ProofVerified client_did=... content_id_prefix=...
// ts_us=...", and after a verified proof also "grant_cid=..." in base64, for whoever revokes it.
class StderrAudit final : public AuditSink {
 public:
  void record(const AuditRecord& record) override;
};

}  // namespace kelbrant::authz
