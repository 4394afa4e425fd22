// The errors of the consensus library and of the storage it reads.

#pragma once

#include <string>
#include <utility>

#include "base/result.h"

namespace kelbrant::raft::core {

class StorageError {
 public:
  enum class Kind {
    kCompacted,
    kUnavailable,
    kSnapshotOutOfDate,
    kTemporarilyUnavailable,
    kOther,  // the detail is its whole text
  };

  explicit StorageError(Kind kind, std::string detail = {})
      : kind_(kind), detail_(std::move(detail)) {}

  Kind kind() const { return kind_; }
  std::string message() const;

 private:
  Kind kind_;
  std::string detail_;
};

class RaftError {
 public:
  enum class Kind {
    kStorage,
    kInvalidConfig,
    kNotLeader,
    kTransferring,    // the leader is handing over, and takes nothing new meanwhile
    kChangeInFlight,  // an earlier membership change may not have been applied yet
    kInvalidChange,
    kInvalidMessage,
    kContradiction,  // the message is at odds with a committed entry
  };

  explicit RaftError(Kind kind, std::string detail = {})
      : kind_(kind), detail_(std::move(detail)) {}
  RaftError(const StorageError& error) : RaftError(Kind::kStorage, error.message()) {}

  Kind kind() const { return kind_; }
  std::string message() const;

 private:
  Kind kind_;
  std::string detail_;
};

template <typename T = void>
using Result = kelbrant::Result<T, RaftError>;

template <typename T = void>
using StorageResult = kelbrant::Result<T, StorageError>;

}  // namespace kelbrant::raft::core
