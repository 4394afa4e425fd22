#include "pack/format/diff/text_diff.h"

#include <algorithm>
#include <vector>

#include <fmt/format.h>

namespace kelbrant::pack {
namespace {

constexpr size_t kMaxContext = 3;
constexpr std::string_view kNoNewline = "\\ No newline at end of file\n";

class Lines {
 public:
  explicit Lines(std::string_view text) : text_(text) {
    starts_.reserve(std::ranges::count(text, '\n') + 1);
    for (size_t at = 0; at < text.size();) {
      starts_.push_back(at);
      const size_t feed = text.find('\n', at);
      at = feed == text.npos ? text.size() : feed + 1;
    }
  }

  size_t count() const { return starts_.size(); }
  bool ends_with_newline() const { return text_.ends_with('\n'); }

  // Without its terminator.
  std::string_view operator[](size_t line) const {
    const size_t end = line + 1 < count() ? starts_[line + 1] : text_.size();
    std::string_view content = text_.substr(starts_[line], end - starts_[line]);
    if (content.ends_with('\n')) {
      content.remove_suffix(1);
      if (content.ends_with('\r')) content.remove_suffix(1);
    }
    return content;
  }

  bool lacks_newline(size_t line) const { return line + 1 == count() && !ends_with_newline(); }

 private:
  const std::string_view text_;
  std::vector<size_t> starts_;
};

// How many lines a hunk shows of each sort.
struct Plan {
  size_t leading = 0;
  size_t removed = 0;
  size_t added = 0;
  size_t trailing = 0;
};

class Comparison {
 public:
  Comparison(std::string_view before, std::string_view after) : before_(before), after_(after) {
    const size_t both = std::min(before_.count(), after_.count());
    while (prefix_ < both && before_[prefix_] == after_[prefix_]) ++prefix_;
    while (suffix_ < both - prefix_ &&
           before_[before_.count() - suffix_ - 1] == after_[after_.count() - suffix_ - 1]) {
      ++suffix_;
    }
    // A last line that differs in its line feed alone is shown as changed.
    if (before_.ends_with_newline() != after_.ends_with_newline()) {
      if (prefix_ > 0 && prefix_ == before_.count() && prefix_ == after_.count()) {
        --prefix_;
      } else if (suffix_ > 0) {
        --suffix_;
      }
    }
  }

  Plan whole() const {
    return {.leading = std::min(prefix_, kMaxContext),
            .removed = before_.count() - prefix_ - suffix_,
            .added = after_.count() - prefix_ - suffix_,
            .trailing = std::min(suffix_, kMaxContext)};
  }

  // The most that fits: first changed lines of both sides in turn, and then context.
  Plan shortened(uint64_t limit) const {
    const Plan all = whole();
    Plan plan;
    uint64_t size = 0;  // of the lines
    // One more line of a sort, unless there is none or it does not fit.
    const auto grow = [&](size_t Plan::* lines, size_t most, uint64_t line_size) {
      if (plan.*lines == most) return false;
      ++(plan.*lines);
      if (header(plan).size() + size + line_size <= limit) {
        size += line_size;
        return true;
      }
      --(plan.*lines);
      return false;
    };
    bool removes = true, adds = true;
    while (removes || adds) {
      removes = removes && grow(&Plan::removed, all.removed,
                                plan.removed < all.removed ? removed_size(plan.removed) : 0);
      adds = adds &&
             grow(&Plan::added, all.added, plan.added < all.added ? added_size(plan.added) : 0);
    }
    if (plan.removed + plan.added == 0) return plan;
    while (plan.leading < all.leading &&
           grow(&Plan::leading, all.leading, leading_size(plan.leading))) {
    }
    if (plan.removed < all.removed || plan.added < all.added) return plan;
    while (plan.trailing < all.trailing &&
           grow(&Plan::trailing, all.trailing, trailing_size(plan.trailing))) {
    }
    return plan;
  }

  uint64_t size(const Plan& plan) const {
    uint64_t size = header(plan).size();
    for (size_t i = 0; i < plan.leading; ++i) size += leading_size(i);
    for (size_t i = 0; i < plan.removed; ++i) size += removed_size(i);
    for (size_t i = 0; i < plan.added; ++i) size += added_size(i);
    for (size_t i = 0; i < plan.trailing; ++i) size += trailing_size(i);
    return size;
  }

  std::string render(const Plan& plan) const {
    std::string hunk = header(plan);
    const auto push = [&](char sign, std::string_view line, bool lacks_newline) {
      hunk += sign;
      hunk += line;
      hunk += '\n';
      if (lacks_newline) hunk += kNoNewline;
    };
    for (size_t i = prefix_ - plan.leading; i < prefix_; ++i) push(' ', before_[i], false);
    for (size_t i = prefix_; i < prefix_ + plan.removed; ++i) {
      push('-', before_[i], before_.lacks_newline(i));
    }
    for (size_t i = prefix_; i < prefix_ + plan.added; ++i) {
      push('+', after_[i], after_.lacks_newline(i));
    }
    for (size_t i = 0; i < plan.trailing; ++i) {
      const size_t line = after_.count() - suffix_ + i;
      push(' ', after_[line], both_lack_newline(line));
    }
    return hunk;
  }

 private:
  std::string header(const Plan& plan) const {
    const size_t old_count = plan.leading + plan.removed + plan.trailing;
    const size_t new_count = plan.leading + plan.added + plan.trailing;
    const size_t start = prefix_ - plan.leading;
    return fmt::format("@@ -{},{} +{},{} @@\n", start + (old_count > 0 ? 1 : 0), old_count,
                       start + (new_count > 0 ? 1 : 0), new_count);
  }

  static uint64_t line_size(std::string_view line, bool lacks_newline) {
    return line.size() + 2 + (lacks_newline ? kNoNewline.size() : 0);
  }
  bool both_lack_newline(size_t line_after) const {
    return after_.lacks_newline(line_after) && !before_.ends_with_newline();
  }

  // Of the n-th line of its sort; leading ones count from the change upwards.
  uint64_t leading_size(size_t n) const { return line_size(before_[prefix_ - n - 1], false); }
  uint64_t removed_size(size_t n) const {
    return line_size(before_[prefix_ + n], before_.lacks_newline(prefix_ + n));
  }
  uint64_t added_size(size_t n) const {
    return line_size(after_[prefix_ + n], after_.lacks_newline(prefix_ + n));
  }
  uint64_t trailing_size(size_t n) const {
    const size_t line = after_.count() - suffix_ + n;
    return line_size(after_[line], both_lack_newline(line));
  }

  const Lines before_, after_;
  size_t prefix_ = 0;  // equal lines at the start
  size_t suffix_ = 0;  // and at the end
};

}  // namespace

Hunk unified_hunk(std::string_view before, std::string_view after, uint64_t limit) {
  const Comparison comparison(before, after);
  const Plan whole = comparison.whole();
  if (comparison.size(whole) <= limit) return {comparison.render(whole)};
  const Plan plan = comparison.shortened(limit);
  if (plan.removed + plan.added == 0) return {{}, true};
  return {comparison.render(plan), true};
}

}  // namespace kelbrant::pack
