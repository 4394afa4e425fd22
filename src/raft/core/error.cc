#include "raft/core/error.h"

namespace kelbrant::raft::core {

std::string StorageError::message() const {
  switch (kind_) {
    case Kind::kCompacted:
      return "compacted";
    case Kind::kUnavailable:
      return "unavailable";
    case Kind::kSnapshotOutOfDate:
      return "snapshot out of date";
    case Kind::kTemporarilyUnavailable:
      return "temporarily unavailable";
    case Kind::kOther:
      break;
  }
  return detail_;
}

std::string RaftError::message() const {
  switch (kind_) {
    case Kind::kNotLeader:
      return "not leader";
    case Kind::kTransferring:
      return "leadership is being transferred";
    case Kind::kChangeInFlight:
      return "a configuration change is already in flight";
    case Kind::kInvalidChange:
      return "invalid configuration change: " + detail_;
    case Kind::kInvalidMessage:
      return "invalid message: " + detail_;
    case Kind::kContradiction:
      return "invalid message: it contradicts a committed entry";
    case Kind::kStorage:
    case Kind::kInvalidConfig:
      break;
  }
  return detail_;
}

}  // namespace kelbrant::raft::core
