// The request body of one call, cut into messages. Each is a flag byte, a length of four bytes and
// the content.
//
// Only the next message is assembled; what follows it stays as it came. So the inbox takes no more
// memory than was received, and a malformed message is noticed when its turn comes.

#pragma once

#include <cstddef>
#include <optional>

#include "base/bytes.h"
#include "edge/runtime/byte_queue.h"
#include "edge/status.h"

namespace kelbrant::edge {

inline constexpr size_t kMessagePrefixSize = 5;

class Inbox {
 public:
  struct Rules {
    size_t max_message_bytes = 0;
    bool single = true;           // exactly one message, which counts only when the body has ended
    bool may_pause = true;        // between two messages
    bool encoding_named = false;  // the caller has announced a compression
    bool base64 = false;
  };

  explicit Inbox(Rules rules) : rules_(rules) {}

  void append(ByteView body);
  void end();

  // Whether `take` has an answer.
  bool ready() const;

  // The next message; nothing after the last.
  Result<std::optional<Bytes>> take();

  // Has the only message once more.
  void put_back(Bytes message);

  // Set once the next message is known to be unreadable.
  const std::optional<Status>& error() const { return error_; }

  size_t unread() const { return prefix_.size() + message_.size() + backlog_.size(); }

  // The size of the next message with its prefix, while only a part of it has arrived; else 0.
  size_t assembling() const;

  // Whether the caller owes the rest of a message; one that may not pause, until the last has come.
  bool partial() const;

  // Frees the memory. The inbox must not be used afterwards.
  void discard();

 private:
  bool has_prefix() const { return prefix_.size() == kMessagePrefixSize; }
  bool has_message() const { return has_prefix() && message_.size() == announced_; }

  void append_base64(std::string_view text);
  void append_bytes(ByteView bytes);
  size_t assemble(ByteView bytes);
  void check_prefix();
  void check_end();

  const Rules rules_;
  std::string undecoded_;  // less than one group of base64
  bool bad_base64_ = false;
  Bytes prefix_;
  size_t announced_ = 0;
  Bytes message_;
  ByteQueue backlog_;
  bool ended_ = false;
  std::optional<Status> error_;
};

}  // namespace kelbrant::edge
