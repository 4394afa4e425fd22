// Shares out what many callers want and one could use up, such as the memory of a process.
//
// A `Ledger` says how much there is, and each caller has an `Account`. It may hold as much as is
// then still free: who takes all that he gets has half, two such callers have a third each, and
// something is always left for the next.
//
//   const auto ledger = std::make_shared<Ledger>(1 << 30);
//   Holding rows(ledger->account("alice"));
//   if (!rows.take(bytes)) return fail(too_much());  // given back when `rows` is destroyed
//
// Who holds something never waits for more: it is had at once, or refused. Only a `Loan` is waited
// for, which is asked for before anything is held, and without a thread. So callers cannot wait for
// each other.

#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <utility>

#include "base/threads/mutex.h"

namespace kelbrant {

class Account;
class Loan;
class Slots;

class Ledger : public std::enable_shared_from_this<Ledger> {
 public:
  // `threads`: how many may compute for one caller at a time.
  explicit Ledger(uint64_t size, size_t threads = std::thread::hardware_concurrency())
      : size_(size), threads_(std::max<size_t>(threads, 1)) {}

  // The account of this name, which is the same for all who have it at the same time; without a
  // name, a new one.
  std::shared_ptr<Account> account(const std::string& name = "") EXCLUDES(mutex_);

  uint64_t size() const { return size_; }

  // Whether more is held than one caller alone can hold.
  bool is_crowded() const { return held_ > size_ / 2; }

 private:
  friend class Account;
  friend class Loan;

  bool has_room(const Account& account, uint64_t bytes, uint64_t weight) const REQUIRES(mutex_);
  void add(Account& account, uint64_t bytes) REQUIRES(mutex_);
  void remove(Account& account, uint64_t bytes) REQUIRES(mutex_);
  void serve_waiting() REQUIRES(mutex_);

  const uint64_t size_;
  const size_t threads_;
  Mutex mutex_;
  std::atomic<uint64_t> held_ = 0;  // changed under the mutex
  std::map<std::string, std::weak_ptr<Account>> named_ GUARDED_BY(mutex_);
  std::list<Account*> waiting_ GUARDED_BY(mutex_);  // those with loans that are not granted yet
};

class Account {
 public:
  Account(std::shared_ptr<Ledger> ledger, std::string name);
  ~Account();
  Account(const Account&) = delete;

  const Ledger& ledger() const { return *ledger_; }

  // For the threads that work for the caller (base/threads/computing_turn.h).
  Slots& computing() { return *computing_; }

 private:
  friend class Holding;
  friend class Ledger;
  friend class Loan;

  bool take(uint64_t bytes, uint64_t weight);
  void give_back(uint64_t bytes);

  const std::shared_ptr<Ledger> ledger_;
  const std::string name_;
  const std::unique_ptr<Slots> computing_;

  // Guarded by the ledger's mutex.
  uint64_t held_ = 0;
  std::list<Loan*> waiting_;
  std::list<Account*>::iterator place_;  // among those that wait, if it has loans that do
};

// What one piece of work holds, however many small parts it takes and gives back. The first 8 KiB
// are free, and beyond them it asks for more the more it has, so small work never contends for the
// ledger, and large work seldom. Used by one thread at a time.
class Holding {
 public:
  // `weight`: how many times the usual share the account may have for this.
  explicit Holding(std::shared_ptr<Account> account, uint64_t weight = 1)
      : account_(std::move(account)), weight_(weight) {}
  ~Holding() { settle(kFree); }
  Holding(Holding&& other) noexcept { *this = std::move(other); }
  Holding& operator=(Holding&& other) noexcept {
    std::swap(account_, other.account_);
    std::swap(weight_, other.weight_);
    std::swap(held_, other.held_);
    std::swap(granted_, other.granted_);
    return *this;
  }

  // Takes nothing if it returns false. `weight`: for this alone.
  bool take(uint64_t bytes) { return take(bytes, weight_); }
  bool take(uint64_t bytes, uint64_t weight) {
    if (bytes > granted_ - held_ && !grow(held_ + bytes, weight)) return false;
    held_ += bytes;
    return true;
  }

  void give_back(uint64_t bytes) {
    held_ -= bytes;
    if (granted_ - held_ > 2 * spare_for(held_)) settle(held_ + spare_for(held_));
  }

  uint64_t held() const { return held_; }
  const Account& account() const { return *account_; }

 private:
  static constexpr uint64_t kFree = 8 << 10;
  static constexpr uint64_t kMostSpare = 256 << 10;

  // What is asked for beyond what is needed.
  static uint64_t spare_for(uint64_t needed) { return std::clamp(needed, kFree, kMostSpare); }

  bool grow(uint64_t needed, uint64_t weight);
  void settle(uint64_t granted);

  std::shared_ptr<Account> account_;
  uint64_t weight_ = 1;
  uint64_t held_ = 0;
  uint64_t granted_ = kFree;
};

// Room for something that is yet to come, such as a large message. An account's loans are granted
// in turn. One that is larger than any share is granted when nobody holds anything.
class Loan {
 public:
  // `on_grant` is called if the loan was not granted at once. It runs on another thread and under a
  // lock, so it may only pass on the news.
  Loan(std::shared_ptr<Account> account, uint64_t bytes, std::function<void()> on_grant);
  ~Loan();
  Loan(const Loan&) = delete;

  bool is_granted() const { return is_granted_; }

 private:
  friend class Ledger;

  const std::shared_ptr<Account> account_;
  const uint64_t bytes_;
  const std::function<void()> on_grant_;
  std::atomic<bool> is_granted_ = false;
  std::list<Loan*>::iterator place_;  // in the account's line, until it is granted
};

}  // namespace kelbrant
