// Why a pack, or a request about packs, is refused. `PackFault` converts to the status of a call,
// so a handler passes it on with `TRY`. The status text depends on the code alone, and the details
// hold numbers and ids: nothing that a stranger has written into a pack gets into an answer.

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
  // LIMIT_EXCEEDED. `quantity` names the limit, and appears only in `cause`.
  PackFault(std::string_view quantity, uint64_t observed, uint64_t limit)
      : PackFault(PackError::limit_exceeded(quantity, observed, limit)) {}
  PackFault(const PackError& error);

  // Adds the id of a record at fault. Ignored unless it has 16 bytes, and beyond `kMaxLocalIds`.
  PackFault with_local_id(ByteView id) &&;

  Code code() const { return detail_.code; }
  const pb::PackErrorDetail& detail() const { return detail_; }
  std::string_view message() const;

  // The reason in detail. It may quote the pack, so it is only for the pack's author, and no part
  // of the status. May be empty.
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

// Why an install did not finish, or a pack could not be read back. A `status` goes to the client
// unchanged: it can be the redirect to the leader of the pack's shard.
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
