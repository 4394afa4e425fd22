#include "pack/fault.h"

#include <iterator>
#include <utility>

#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using Code = PackFault::Code;
using wire::StatusCode;

struct Answer {
  std::string_view name;
  StatusCode code;
  std::string_view text;
};

// Indexed by the fault's code.
constexpr Answer kAnswers[] = {
    {"Unspecified", StatusCode::kInvalidArgument, "pack operation failed"},
    {"Malformed", StatusCode::kInvalidArgument, "malformed Radizezur"},
    {"UnsupportedVersion", StatusCode::kInvalidArgument, "unsupported Radizezur version"},
    {"NonCanonical", StatusCode::kFailedPrecondition, "non-canonical Radizezur"},
    {"DigestMismatch", StatusCode::kFailedPrecondition, "Radizezur digest mismatch"},
    {"CidMismatch", StatusCode::kFailedPrecondition, "Radizezur CID mismatch"},
    {"AttestationMissing", StatusCode::kFailedPrecondition, "publication attestation missing"},
    {"AttestationInvalid", StatusCode::kFailedPrecondition, "publication attestation invalid"},
    {"AttestationExpired", StatusCode::kFailedPrecondition, "publication attestation expired"},
    {"AuthorDisallowed", StatusCode::kPermissionDenied, "publication author disallowed"},
    {"LicenseMissing", StatusCode::kFailedPrecondition, "pack license missing"},
    {"ScopeLeak", StatusCode::kFailedPrecondition, "pack scope leak"},
    {"DanglingReference", StatusCode::kFailedPrecondition, "pack dangling reference"},
    {"LimitExceeded", StatusCode::kResourceExhausted, "pack resource limit exceeded"},
    {"FetchDenied", StatusCode::kPermissionDenied, "pack fetch denied"},
    {"FetchTimeout", StatusCode::kDeadlineExceeded, "pack fetch timed out"},
    {"InstallIncomplete", StatusCode::kUnavailable, "pack installation is temporarily unavailable"},
    {"NotReady", StatusCode::kFailedPrecondition, "pack is not ready"},
    {"AlreadyInstalled", StatusCode::kFailedPrecondition, "pack is already installed"},
    {"Mounted", StatusCode::kFailedPrecondition, "pack is still mounted"},
    {"MountConflict", StatusCode::kFailedPrecondition, "pack mount state conflicts"},
    {"UpdateStale", StatusCode::kFailedPrecondition, "pack update preview is stale"},
    {"ForkConflict", StatusCode::kAlreadyExists, "pack fork conflicts with workspace memory"},
};
static_assert(std::size(kAnswers) == std::to_underlying(Code::kForkConflict) + 1);

const Answer& answer_to(Code code) { return kAnswers[std::to_underlying(code)]; }

Code code_of(PackError::Kind kind) {
  switch (kind) {
    case PackError::kUnsupportedVersion:
    case PackError::kUnsupportedContentPolicy:
    case PackError::kUnsupportedFeature:
      return Code::kUnsupportedVersion;
    case PackError::kFrameDigestMismatch:
    case PackError::kEvidenceDigestMismatch:
    case PackError::kManifestDigestMismatch:
    case PackError::kFooterDigestMismatch:
      return Code::kDigestMismatch;
    case PackError::kFooterCidMismatch:
      return Code::kCidMismatch;
    case PackError::kCompressionRatioExceeded:
    case PackError::kValueNestingTooDeep:
    case PackError::kProfileLimitExceeded:
      return Code::kLimitExceeded;
    case PackError::kNonCanonicalWire:
    case PackError::kNotNfcNormalized:
    case PackError::kDuplicate:
      return Code::kNonCanonical;
    case PackError::kDanglingEdgeEndpoint:
    case PackError::kDanglingCitation:
      return Code::kDanglingReference;
    case PackError::kForbiddenLabel:
      return Code::kScopeLeak;
    case PackError::kInvalidSpdxExpression:
      return Code::kLicenseMissing;
    default:
      return Code::kMalformed;
  }
}

}  // namespace

PackFault::PackFault(const PackError& error)
    : PackFault(PackFault(code_of(error.kind()), error.observed(), error.limit())
                    .with_local_id(error.local_id())) {
  cause_ = error.message();
}

PackFault PackFault::with_local_id(ByteView id) && {
  if (id.size() == 16 && detail_.local_ids.size() < kMaxLocalIds) {
    detail_.local_ids.emplace_back(id);
  }
  return std::move(*this);
}

std::string_view PackFault::message() const { return answer_to(code()).text; }

PackFault::operator wire::Status() const {
  const Answer& answer = answer_to(code());
  return {answer.code, std::string(answer.text), wire::encode(detail_)};
}

std::string_view PackInstallError::message() const {
  return status_ ? std::string_view(status_->text) : answer_to(code_).text;
}

std::string_view name_of(pb::PackErrorCode code) { return answer_to(code).name; }

}  // namespace kelbrant::pack
