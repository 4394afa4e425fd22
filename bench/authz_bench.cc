// authz_bench DIR: what the access gate costs a caller.
//
// First the gate alone, in units of one signature check, the least that it can do; also the refusal
// of a call that is made to be expensive. Then whole calls over loopback gRPC: 64 callers read the
// turns of a session, each time with a new invocation, which was signed beforehand. The sides take
// turns, and each figure is the median of its rounds. The figures are processor time, also that of
// the callers, so that other load on the machine counts little.
//
// Last, the canonical form of documents, whose cost must not grow faster than they do.

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <ctime>
#include <limits>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "authz/encoding/canonical_form.h"
#include "authz/testing/plain_call.h"
#include "authz/testing/tokens.h"
#include "duel.h"
#include "meta/rows.h"
#include "service/testing/guard.h"

namespace kelbrant::bench {
namespace {

using authz::Asking;
using authz::Grant;
using service::kCustodian;
using Memory = pb::MemoryService;

constexpr int kCallers = 64;
constexpr int kCallsPerRound = 100;  // of each caller
constexpr int kRounds = 9;
constexpr uint32_t kOthers = 100'000;  // delegations of other callers, and as many revoked ones

Bytes number(uint32_t i) {
  Bytes bytes;
  append_be(bytes, i);
  return bytes;
}

// A chain of `length` delegations from the custodian.
struct Chain {
  explicit Chain(uint8_t length) : holder(kCustodian + length) {
    for (uint8_t from = kCustodian; from < holder; ++from) {
      proofs.push_back(Grant{.from = from, .to = static_cast<uint8_t>(from + 1)}.sign());
    }
  }

  Bytes ask(uint32_t i) const {
    return Asking{.by = holder, .command = "/memory/read/context", .proofs = proofs}.sign_with(
        {{"nonce", authz::Cbor::ByteString{number(i)}}});
  }

  uint8_t holder;
  std::vector<Bytes> proofs;
};

struct Guard : service::Guard {
  explicit Guard(const std::vector<Bytes>& proofs) {
    for (const Bytes& proof : proofs) put(proof);
  }

  void put(const Bytes& envelope) const {
    must(delegations->put(
        {{pb::DelegationEnvelope{authz::delegation_cid(envelope).to_bytes(), envelope}}}));
  }

  void fill() const {
    rivize::Txn txn = store->begin();
    for (uint32_t i = 0; i < kOthers; ++i) {
      Grant grant{.from = kCustodian, .to = 2};
      store_be(grant.nonce.data(), i);
      const Bytes envelope = grant.sign();
      const Bytes cid = authz::delegation_cid(envelope).to_bytes();
      must(txn.put((*store)[storage::Cf::kDelegations], storage::keys::delegation_key(0, cid),
                   envelope));
      must(meta::write_revocation(txn, store, authz::delegation_cid(number(i)).to_bytes(), {}));
    }
    must(txn.commit());
    must(store.shared()->settle());
  }
};

void measure_gate(std::string_view name, const Chain& chain, const Guard& guard) {
  const authz::Ed25519SigningKey key = authz::key_of(2);
  const Bytes message(300, 'm');
  const auto signature = key.sign(message);
  const Bytes invocation = chain.ask(0);
  const auto [admit, check] = duel(
      20,
      [&] {
        authz::PlainCall call(Memory::kGetSessionBuffer.path, invocation);
        must(guard.gate->admit(call));
        return call.cancelled();
      },
      [&] { return authz::verify_ed25519(key.public_key(), signature, message); });
  fmt::print("{:<12} {:>7.1f} µs   one signature check {:>7.1f} µs   {:>5.2f}   aim <= 1.3\n", name,
             admit / 1000, check / 1000, admit / check);
}

// Refuses a caller with the most and largest delegations allowed, none of which belongs to a chain.
void measure_refusal() {
  const authz::Cbor::List many(8'000, authz::Cbor("7 bytes"));
  Grant grant{.from = kCustodian,
              .to = 2,
              .policy = {{authz::Statement::Kind::kNotEqual,
                          *authz::Selector::parse(".a?"),
                          authz::Cbor(many),
                          {}}}};
  std::vector<Bytes> proofs;
  for (uint8_t i = 0; i < authz::Invocation::kMaxProofs; ++i) {
    grant.nonce[0] = i;
    proofs.push_back(grant.sign());
  }
  const Guard guard(proofs);
  const Bytes invocation = authz::Asking{.by = 3, .proofs = proofs}.sign();
  const auto [refuse, check] = duel(
      5,
      [&] {
        authz::PlainCall call(pb::QueryService::kSearch.path, invocation);
        return guard.gate->admit(call).has_value();
      },
      [&] { return authz::delegation_cid(proofs[0]); });
  fmt::print("{:<12} {:>7.1f} µs   hashing one of its delegations {:>7.1f} µs\n", "refused",
             refuse / 1000, check / 1000);
}

// One node of the comparison, with its callers and the measured costs.
class Side {
 public:
  Side(std::string name, const std::string& dir, service::Collaborators collaborators,
       const Chain* chain)
      : name(std::move(name)), node_(dir, std::move(collaborators)), chain_(chain) {
    for (int caller = 0; caller < kCallers; ++caller) channels_.emplace_back(node_.address());
  }

  void run_round() {
    std::vector<std::vector<wire::CallOptions>> options(kCallers);
    in_parallel([&](int caller) {
      options[caller].resize(kCallsPerRound);
      if (!chain_) return;
      for (wire::CallOptions& call : options[caller]) {
        call.metadata = {{std::string(authz::kInvocationKey), chain_->ask(next_++)}};
      }
    });
    const std::clock_t start = std::clock();
    in_parallel([&](int caller) {
      for (const wire::CallOptions& call : options[caller]) {
        must(channels_[caller].call(Memory::kGetSessionBuffer, {"alpha", "s"}, call));
      }
    });
    const double seconds = double(std::clock() - start) / CLOCKS_PER_SEC;
    costs_.push_back(seconds * 1e6 / (kCallers * kCallsPerRound));
  }

  // Microseconds of a processor for each call.
  double cost() {
    std::ranges::sort(costs_);
    return costs_[costs_.size() / 2];
  }

  const std::string name;

 private:
  static void in_parallel(const auto& work) {
    std::vector<std::jthread> threads;
    for (int caller = 0; caller < kCallers; ++caller) threads.emplace_back(work, caller);
  }

  service::TestNode node_;
  const Chain* const chain_;
  std::vector<wire::Channel> channels_;
  std::atomic<uint32_t> next_ = 0;
  std::vector<double> costs_;
};

void measure_canonical(std::string_view name, authz::MediaClass media_class,
                       std::string_view pattern) {
  constexpr size_t kSmall = 80'000;
  constexpr int kTimes = 100;
  const auto document = [&](size_t size) {
    Bytes bytes = media_class == authz::MediaClass::kJson ? "[0" : "a";
    while (bytes.size() < size) bytes += pattern;
    return media_class == authz::MediaClass::kJson ? bytes + ']' : bytes;
  };
  const auto best_of = [&](const Bytes& bytes, int rounds) {
    double best = std::numeric_limits<double>::max();
    for (int i = 0; i < rounds; ++i) {
      const std::clock_t start = std::clock();
      benchmark::DoNotOptimize(authz::canonicalize(media_class, bytes));
      best = std::min(best, double(std::clock() - start) / CLOCKS_PER_SEC * 1e3);
    }
    return best;
  };
  const double small = best_of(document(kSmall), 50);
  const double large = best_of(document(kSmall * kTimes), 3);
  fmt::print("{:<12} {:>7.2f} ms for 80 kB   {:>7.1f} ms for 8 MB   {:>4.0f} times   must <= 400\n",
             name, small, large, large / small);
}

void run(const std::string& dir) {
  const Chain one(1), four(4);
  const Guard guard_one(one.proofs), guard_four(four.proofs), full(one.proofs);
  full.fill();
  measure_gate("gate-1", one, guard_one);
  measure_gate("gate-4", four, guard_four);
  measure_gate("gate-full", one, full);
  measure_refusal();

  const auto behind = [](const Guard& guard) { return service::Collaborators{.gate = guard.gate}; };
  Side open("open", dir + "/open", {}, nullptr);
  Side gated_1("gated-1", dir + "/1", behind(guard_one), &one);
  Side gated_4("gated-4", dir + "/4", behind(guard_four), &four);
  Side gated_full("gated-full", dir + "/full", behind(full), &one);
  const std::array sides = {&open, &gated_1, &gated_4, &gated_full};
  for (int round = 0; round < kRounds; ++round) {
    for (Side* side : sides) side->run_round();
  }
  for (Side* side : sides) {
    fmt::print("{:<12} {:>7.1f} µs   of gated-1 {:>5.2f}   {}\n", side->name, side->cost(),
               side->cost() / gated_1.cost(),
               side == &gated_4 || side == &gated_full ? "must <= 2" : "");
  }

  using authz::MediaClass;
  measure_canonical("prose", MediaClass::kText, "Ada moved from Zürich to Łódź, and on. \r\n");
  measure_canonical("json", MediaClass::kJson, R"(, {"name": "Ada", "born": 1815.0, "a": [true]})");
  measure_canonical("marks", MediaClass::kText, "\u0301\u0323\u0345");
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  kelbrant::bench::run(argv[1]);
}
