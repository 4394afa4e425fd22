// Why a pack, or a request about packs, is refused. A fault becomes the status of a call by itself,
// so a handler passes it on with `TRY`. The text depends on the code alone, and the details hold
// numbers and ids: nothing that a stranger has written into a pack gets into an answer.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "pack/format/pack_error.h"
#include "wire/pb/pack.h"
#include "wire/status.h"

namespace kelbrant::pack {

class PackFault {
 public:
  using Code = pb::PackErrorCode;

  static constexpr size_t kMaxLocalIds = 8;

  PackFault(Code code) : PackFault(code, 0, 0) {}
  PackFault(Code code, uint64_t observed, uint64_t limit)
      : detail_{.code = code, .observed = observed, .limit = limit} {}
  // LIMIT_EXCEEDED. The quantity is for the cause alone.
  PackFault(std::string_view quantity, uint64_t observed, uint64_t limit)
      : PackFault(PackError::limit_exceeded(quantity, observed, limit)) {}
  PackFault(const PackError& error);

  // Of a record that the fault is about. Ignored if it has not 16 bytes, or the fault has enough.
  PackFault with_local_id(ByteView id) &&;

  Code code() const { return detail_.code; }
  const pb::PackErrorDetail& detail() const { return detail_; }
  std::string_view message() const;

  // What is wrong in words that may quote the pack: for its author, and no part of an answer to
  // anybody else. May be empty.
  const std::string& cause() const { return cause_; }

  operator wire::Status() const;

 private:
  pb::PackErrorDetail detail_;
  std::string cause_;
};

// The failure of any result that a fault converts to: `return refuse(PackFault::Code::kNotReady)`.
inline std::unexpected<PackFault> refuse(PackFault fault) { return fail(std::move(fault)); }

template <typename T = void>
using Checked = kelbrant::Result<T, PackFault>;

// Why an install did not end, or a pack could not be read back. It can be the answer of a node that
// does not lead the pack's shard; the client gets that unchanged, and asks the right one.
class PackInstallError {
 public:
  using Code = pb::PackErrorCode;

  PackInstallError(Code code) : code_(code) {}
  PackInstallError(const PackFault& fault) : code_(fault.code()) {}
  PackInstallError(wire::Status status)
      : code_(Code::kInstallIncomplete), status_(std::move(status)) {}

  Code code() const { return code_; }
  const std::optional<wire::Status>& status() const { return status_; }
  std::string_view message() const;

  operator wire::Status() const { return status_ ? *status_ : wire::Status(PackFault(code_)); }

 private:
  Code code_;
  std::optional<wire::Status> status_;
};

template <typename T = void>
using InstallResult = kelbrant::Result<T, PackInstallError>;

// "DigestMismatch", as the catalog notes it for a pack whose install has failed.
std::string_view name_of(pb::PackErrorCode code);

}  // namespace kelbrant::pack
