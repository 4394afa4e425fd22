// The upper bound that the disk sets for replication. The members of raft_bench share one disk, as
// those of a real group do not, and it flushes its cache for one of them at a time. Here each
// member only overwrites a page and syncs it in a loop: there is no engine, no log and no message.

#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/files/file.h"
#include "base/testing/test.h"
#include "base/threads/thread.h"

namespace kelbrant::bench {

class BareDisk {
 public:
  BareDisk(const std::string& prefix, int members) {
    for (int member = 0; member < members; ++member) {
      const std::string path = fmt::format("{}.{}", prefix, member);
      files_.push_back(must(FileSystem::real().open(path, OpenMode::kReplace)));
      write(*files_.back());
    }
  }

  // A write is done when the first member and, if there are others, one of them have synced it.
  double writes_per_second(std::chrono::nanoseconds time) {
    std::atomic<uint64_t> sent = 0;
    std::atomic<uint64_t> acknowledged = 0;
    std::atomic<bool> over = false;
    const auto follow = [&](File& file) {
      for (uint64_t held = 0; !over; std::this_thread::yield()) {
        if (held == sent) continue;
        held = sent;
        write(file);
        uint64_t before = held - 1;
        acknowledged.compare_exchange_strong(before, held);
      }
    };
    std::vector<Thread> followers;
    for (size_t i = 1; i < files_.size(); ++i) {
      followers.emplace_back("follower", [&, i] { follow(*files_[i]); });
    }

    const auto start = std::chrono::steady_clock::now();
    std::chrono::duration<double> took{};
    for (; took < time; took = std::chrono::steady_clock::now() - start) {
      ++sent;
      write(*files_.front());
      while (!followers.empty() && acknowledged < sent) std::this_thread::yield();
    }
    over = true;
    return static_cast<double>(sent) / took.count();
  }

 private:
  void write(File& file) const {
    must(file.write_at(0, page_));
    must(file.sync_data());
  }

  const Bytes page_ = Bytes(4096, 'p');
  std::vector<std::unique_ptr<File>> files_;
};

}  // namespace kelbrant::bench
