#include "base/ledger.h"

#include <algorithm>
#include <utility>

#include "base/threads/slots.h"

namespace kelbrant {

std::shared_ptr<Account> Ledger::account(const std::string& name) {
  if (name.empty()) return std::make_shared<Account>(shared_from_this(), name);
  MutexLock lock(mutex_);
  std::weak_ptr<Account>& known = named_[name];
  std::shared_ptr<Account> account = known.lock();
  if (!account) known = account = std::make_shared<Account>(shared_from_this(), name);
  return account;
}

Account::Account(std::shared_ptr<Ledger> ledger, std::string name)
    : ledger_(std::move(ledger)),
      name_(std::move(name)),
      computing_(std::make_unique<Slots>(static_cast<ptrdiff_t>(ledger_->threads_))) {}

Account::~Account() {
  if (name_.empty()) return;
  MutexLock lock(ledger_->mutex_);
  // Meanwhile there may be a new one of this name.
  const auto known = ledger_->named_.find(name_);
  if (known != ledger_->named_.end() && known->second.expired()) ledger_->named_.erase(known);
}

bool Ledger::has_room(const Account& account, uint64_t bytes, uint64_t weight) const {
  if (bytes > size_ - std::min<uint64_t>(held_, size_)) return false;
  const uint64_t left = size_ - held_ - bytes;
  return account.held_ + bytes <= weight * left;
}

void Ledger::add(Account& account, uint64_t bytes) {
  account.held_ += bytes;
  held_ += bytes;
}

void Ledger::remove(Account& account, uint64_t bytes) {
  account.held_ -= bytes;
  held_ -= bytes;
  serve_waiting();
}

void Ledger::serve_waiting() {
  // With less than two bytes left nobody gets any.
  for (auto place = waiting_.begin();
       place != waiting_.end() && (held_ == 0 || held_ + 2 <= size_);) {
    const auto served = place++;
    Account& account = **served;
    std::list<Loan*>& line = account.waiting_;
    Loan& loan = *line.front();
    if (held_ > 0 && !has_room(account, loan.bytes_, 1)) continue;
    line.pop_front();
    add(account, loan.bytes_);
    loan.is_granted_ = true;
    loan.on_grant_();
    if (line.empty()) {
      waiting_.erase(served);
      continue;
    }
    // Its next one goes behind those of the others, who would never have a turn otherwise.
    waiting_.splice(waiting_.end(), waiting_, served);
    if (place == waiting_.end()) place = served;
  }
}

bool Account::take(uint64_t bytes, uint64_t weight) {
  MutexLock lock(ledger_->mutex_);
  if (!ledger_->has_room(*this, bytes, weight)) return false;
  ledger_->add(*this, bytes);
  return true;
}

void Account::give_back(uint64_t bytes) {
  MutexLock lock(ledger_->mutex_);
  ledger_->remove(*this, bytes);
}

bool Holding::grow(uint64_t needed, uint64_t weight) {
  for (const uint64_t granted : {needed + spare_for(needed), needed}) {
    if (!account_->take(granted - granted_, weight)) continue;
    granted_ = granted;
    return true;
  }
  return false;
}

void Holding::settle(uint64_t granted) {
  granted = std::max(granted, kFree);
  if (granted >= granted_) return;
  account_->give_back(granted_ - granted);
  granted_ = granted;
}

Loan::Loan(std::shared_ptr<Account> account, uint64_t bytes, std::function<void()> on_grant)
    : account_(std::move(account)), bytes_(bytes), on_grant_(std::move(on_grant)) {
  Ledger& ledger = *account_->ledger_;
  MutexLock lock(ledger.mutex_);
  std::list<Loan*>& line = account_->waiting_;
  if (line.empty() && (ledger.held_ == 0 || ledger.has_room(*account_, bytes, 1))) {
    ledger.add(*account_, bytes);
    is_granted_ = true;
  } else {
    if (line.empty()) {
      account_->place_ = ledger.waiting_.insert(ledger.waiting_.end(), account_.get());
    }
    place_ = line.insert(line.end(), this);
  }
}

Loan::~Loan() {
  Ledger& ledger = *account_->ledger_;
  MutexLock lock(ledger.mutex_);
  if (is_granted_) {
    ledger.remove(*account_, bytes_);
  } else {
    account_->waiting_.erase(place_);
    if (account_->waiting_.empty()) {
      ledger.waiting_.erase(account_->place_);
    } else {
      ledger.serve_waiting();  // the next one may need less
    }
  }
}

}  // namespace kelbrant
