#include "edge/grpc/inbox.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "base/text/base64.h"

namespace kelbrant::edge {
namespace {

// A message's buffer grows with what has arrived, as the announced size may be a lie. It does so in
// large steps, to copy few bytes twice: pages take memory only once they are written.
size_t room_for(size_t arrived) {
  constexpr size_t kGrowth = 16;
  constexpr size_t kFirstStep = 64 << 10;
  return arrived <= kFirstStep ? std::min(arrived * kGrowth, kFirstStep) : arrived * kGrowth;
}

}  // namespace

void Inbox::append(ByteView body) {
  if (ended_ || error_) return;
  rules_.base64 ? append_base64(body) : append_bytes(body);
}

// Base64 padding may stand in the middle of the text, wherever the sender has flushed.
void Inbox::append_base64(std::string_view text) {
  undecoded_.append(text);
  std::string_view groups = std::string_view(undecoded_).substr(0, undecoded_.size() / 4 * 4);
  while (!groups.empty()) {
    const size_t size = std::min(groups.find('=') / 4 * 4, groups.size() - 4) + 4;
    const std::optional<Bytes> bytes = from_base64(groups.substr(0, size));
    if (!bytes) {
      bad_base64_ = true;
      return end();
    }
    append_bytes(*bytes);
    groups.remove_prefix(size);
  }
  undecoded_.erase(0, undecoded_.size() / 4 * 4);
}

void Inbox::append_bytes(ByteView bytes) {
  bytes.remove_prefix(assemble(bytes));
  if (bytes.empty() || error_) return;
  if (rules_.single) {
    error_ = internal("More than one request message.");
  } else {
    backlog_.push(bytes);
  }
}

// Returns how many of the bytes belong to the next message.
size_t Inbox::assemble(ByteView bytes) {
  const ByteView of_prefix = bytes.substr(0, kMessagePrefixSize - prefix_.size());
  prefix_.append(of_prefix);
  if (!of_prefix.empty() && has_prefix()) check_prefix();
  if (!has_prefix() || error_) return of_prefix.size();

  const ByteView content = bytes.substr(of_prefix.size(), announced_ - message_.size());
  if (const size_t size = message_.size() + content.size(); size > message_.capacity()) {
    // A fresh string, since one that grows in place would round up beyond the message.
    Bytes larger;
    larger.reserve(std::min(announced_, room_for(size)));
    message_ = std::move(larger.append(message_));
  }
  message_.append(content);
  return of_prefix.size() + content.size();
}

void Inbox::check_prefix() {
  const uint8_t flag = prefix_[0];
  announced_ = load_be<uint32_t>(prefix_.data() + 1);
  if (flag == 1 && rules_.encoding_named) {
    error_ = unimplemented("Compressed messages are not supported.");
  } else if (flag == 1) {
    error_ = internal("Message is flagged as compressed, but no encoding was named.");
  } else if (flag != 0) {
    error_ = internal(fmt::format("Message has the invalid flag {}.", flag));
  } else if (announced_ > rules_.max_message_bytes) {
    error_ = resource_exhausted(fmt::format("Received message larger than max ({} vs. {})",
                                            announced_, rules_.max_message_bytes));
  }
}

void Inbox::end() {
  if (std::exchange(ended_, true)) return;
  if (!bad_base64_ && !undecoded_.empty()) {
    const std::optional<Bytes> unpadded = from_base64(undecoded_);
    bad_base64_ = !unpadded;
    if (unpadded) append_bytes(*unpadded);
  }
  check_end();
}

void Inbox::check_end() {
  if (!ended_ || error_) return;
  if (bad_base64_ && (rules_.single || !has_message())) {
    error_ = internal("Request body is not valid base64.");
  } else if (!prefix_.empty() && !has_message()) {
    error_ = internal("Request ended inside a message.");
  } else if (prefix_.empty() && rules_.single) {
    error_ = internal("Missing request message.");
  }
}

bool Inbox::ready() const { return error_ || ended_ || (has_message() && !rules_.single); }

Result<std::optional<Bytes>> Inbox::take() {
  if (error_) return fail(*error_);
  if (!has_message()) return std::nullopt;
  Bytes message = std::exchange(message_, {});
  prefix_.clear();
  if (!rules_.single) {
    backlog_.pop(assemble(backlog_.view()));
    check_end();
  }
  return message;
}

void Inbox::put_back(Bytes message) {
  prefix_.assign(kMessagePrefixSize, '\0');
  announced_ = message.size();
  message_ = std::move(message);
}

size_t Inbox::assembling() const {
  return has_prefix() && !has_message() && !error_ && !ended_ ? kMessagePrefixSize + announced_ : 0;
}

bool Inbox::partial() const {
  if (!rules_.may_pause) return !ended_ && !error_;
  return !ready() && (rules_.single || !prefix_.empty());
}

void Inbox::discard() {
  ended_ = true;
  prefix_.clear();
  Bytes().swap(message_);
  backlog_.pop(backlog_.size());
}

}  // namespace kelbrant::edge
