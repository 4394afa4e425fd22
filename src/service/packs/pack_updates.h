// Moves a group from one version of a pack to another in two calls: `prepare` returns a preview of
// the changes, and `confirm` makes just these. The node keeps the preview in memory for five
// minutes, so both calls must reach the same node.

#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/hash/blake3.h"
#include "base/threads/mutex.h"
#include "base/threads/slots.h"
#include "edge/status.h"
#include "meta/meta_group.h"
#include "pack/fault.h"
#include "pack/format/canonical_pack.h"
#include "service/packs/pack_service.h"
#include "wire/pb/pack.h"

namespace kelbrant::service {

// How `PackUpdates` reads packs.
struct PackReading {
  // Goes on with an install that was interrupted.
  std::function<pack::InstallResult<>(ByteView cid, const std::stop_token& stop)> recover;
  std::function<pack::InstallResult<pack::CanonicalPack>(ByteView cid)> read;
};

// Any thread may use it. Packs are large, so it compares one pair at a time. Callers take turns.
class PackUpdates {
 public:
  static constexpr int64_t kPreviewLifeUs = 300'000'000;
  static constexpr size_t kMaxPreviews = 1'024;

  PackUpdates(std::shared_ptr<const meta::MetaGroup> meta,
              std::shared_ptr<const PackCatalogFreshness> freshness, PackReading packs,
              const Clock& clock = Clock::system())
      : meta_(std::move(meta)),
        freshness_(std::move(freshness)),
        packs_(std::move(packs)),
        clock_(clock) {}

  // The caller's right to the group, and to the packs of `diff`, has been checked before.
  edge::Result<pb::PackUpdatePreview> prepare(const pb::PrepareMountUpdateRequest& request,
                                              const std::stop_token& stop = {}) EXCLUDES(mutex_);
  // A confirmation that is repeated gets the same answer.
  edge::Result<pb::PackMount> confirm(const pb::ConfirmMountUpdateRequest& request)
      EXCLUDES(mutex_);
  edge::Result<pb::PackDiff> diff(const pb::DiffPacksRequest& request,
                                  const std::stop_token& stop = {});

 private:
  // The catalog rows that a preview depends on. Once one of them changes, the preview is stale.
  struct Catalog {
    pb::PackMount mount;
    pb::InstalledPack current;
    pb::InstalledPack target;

    bool operator==(const Catalog& other) const;
  };

  struct Preview {
    struct Available {};
    struct Confirming {};
    struct Confirmed {
      std::string operation_id;
    };

    Bytes token;
    Bytes digest;  // of the diff that the client has seen
    Catalog catalog;
    pb::PackMount replacement;
    int64_t expires_at_us = 0;
    std::variant<Available, Confirming, Confirmed> state = {};
  };

  edge::Result<Catalog> read_catalog(const std::string& group_id, ByteView current,
                                     ByteView target) const;
  bool is_already_replaced(const Preview& preview) const;
  edge::Result<Slots::Slot> await_turn(const std::stop_token& stop);
  edge::Result<pack::CanonicalPack> read_pack(ByteView cid) const;
  edge::Result<pb::PackDiff> compare(ByteView base, ByteView target, uint32_t limit) const;

  // What the request confirms: a preview that is now being confirmed, or one that has been.
  edge::Result<Preview> take_preview(const pb::ConfirmMountUpdateRequest& request) EXCLUDES(mutex_);
  void drop_expired(int64_t now_us) REQUIRES(mutex_);
  Preview* find(ByteView token) REQUIRES(mutex_);
  void forget(ByteView token) EXCLUDES(mutex_);

  const std::shared_ptr<const meta::MetaGroup> meta_;
  const std::shared_ptr<const PackCatalogFreshness> freshness_;
  const PackReading packs_;
  const Clock& clock_;

  Slots comparisons_{1};
  Mutex mutex_;
  std::deque<Preview> previews_ GUARDED_BY(mutex_);  // the oldest first
};

}  // namespace kelbrant::service
