#include "raft/error.h"

namespace kelbrant::raft {

Error::Error(const core::RaftError& error) {
  switch (error.kind()) {
    case core::RaftError::Kind::kNotLeader:
    case core::RaftError::Kind::kTransferring:  // so that the caller tries again
      kind_ = Kind::kNotLeader;
      break;
    case core::RaftError::Kind::kChangeInFlight:
      kind_ = Kind::kConfChangeInFlight;
      break;
    default:
      kind_ = Kind::kRaft;
      detail_ = error.message();
  }
}

std::string Error::message() const {
  switch (kind_) {
    case Kind::kStorage:
      return "raft storage: " + detail_;
    case Kind::kRaft:
      return "raft: " + detail_;
    case Kind::kNotLeader:
      return "not leader";
    case Kind::kSteppedDown:
      return "proposal dropped (leadership lost)";
    case Kind::kConfChangeInFlight:
      return "a configuration change is already in flight";
    case Kind::kGroupNotHosted:
      return "group " + detail_ + " not hosted on this node";
    case Kind::kRejected:
      return "proposal rejected before raft: " + detail_;
    case Kind::kStopped:
      return "raft driver stopped";
    case Kind::kReadIndexTimeout:
      return "linearizable read-index barrier timed out";
  }
  std::unreachable();
}

Error::operator kelbrant::Error() const {
  using Above = kelbrant::Error;
  switch (kind_) {
    case Kind::kNotLeader:
      return {Above::kNotLeader, "raft proposal lost leadership"};
    case Kind::kSteppedDown:
      return Above::unclear(Above::kNotLeader, "raft proposal lost leadership");
    case Kind::kGroupNotHosted:
      return {Above::kNotLeader, "raft proposal used stale routing"};
    case Kind::kRejected:
      return {Above::kRejected, detail_};
    default:
      return Above::unclear(Above::kUnavailable, "raft consensus failed: " + message());
  }
}

}  // namespace kelbrant::raft
