#include "rivize/engine/catalog.h"

#include <algorithm>
#include <utility>

#include "rivize/common/descriptors.h"

namespace kelbrant::rivize {

Catalog::Catalog(const Options& options, TableStore& store, Poison& poison, CurrentView& view)
    : options_(options), store_(store), poison_(poison), view_(view) {}

void Catalog::restore(std::unique_ptr<ColumnFamily> family, std::shared_ptr<const Levels> levels) {
  MutexLock lock(manifest_mutex_);
  enter(std::move(family), std::move(levels));
}

void Catalog::resume_flushed_at(uint64_t seq) {
  MutexLock lock(manifest_mutex_);
  flushed_seq_ = seq;
}

Result<> Catalog::add(std::vector<std::unique_ptr<ColumnFamily>> families) {
  MutexLock lock(manifest_mutex_);
  Manifest manifest = manifest_of(*view_.get());
  for (const auto& family : families) {
    manifest.column_families.push_back({family->name(), family->space.config.encode(), {}});
  }
  TRY(write(manifest));
  for (auto& family : families) {
    std::shared_ptr<const Levels> empty = Levels::load(family->space, {});
    enter(std::move(family), std::move(empty));
  }
  return {};
}

Result<> Catalog::install(std::span<const FamilyEdit> edits, uint64_t flushed_seq) {
  MutexLock lock(manifest_mutex_);
  View edited = *view_.get();
  for (const FamilyEdit& edit : edits) {
    std::shared_ptr<const Levels>& levels = edited[edit.family->slot].levels;
    levels = levels->with(edit.tables);
  }
  Manifest manifest = manifest_of(edited);
  manifest.last_seq = std::max(flushed_seq_, flushed_seq);
  TRY(write(manifest));
  flushed_seq_ = manifest.last_seq;
  // A rotation may have changed the memtables meanwhile, so only the levels are taken over.
  view_.update([&](View& view) {
    for (const FamilyEdit& edit : edits) {
      FamilyView& family = view[edit.family->slot];
      family.levels = edited[edit.family->slot].levels;
      if (edit.flushed == nullptr) continue;
      std::erase_if(family.memtables, [&](const auto& held) { return held.get() == edit.flushed; });
      family.flushed_seq = std::max(family.flushed_seq, edit.flushed->max_seq());
    }
  });
  return {};
}

ColumnFamily* Catalog::find(std::string_view name) const {
  ReadLock lock(names_mutex_);
  const auto found = by_name_.find(name);
  return found == by_name_.end() ? nullptr : found->second;
}

std::vector<ColumnFamily*> Catalog::families() const {
  ReadLock lock(names_mutex_);
  std::vector<ColumnFamily*> families;
  for (const auto& [name, family] : by_name_) families.push_back(family);
  return families;
}

std::shared_ptr<const Levels> Catalog::levels_of(const ColumnFamily& family) const {
  return (*view_.get())[family.slot].levels;
}

Manifest Catalog::manifest_of(const View& view) const {
  Manifest manifest{.next_file = next_table_id_, .last_seq = flushed_seq_};
  for (const auto& family : families_) {
    manifest.column_families.push_back(
        {family->name(), family->space.config.encode(), view[family->slot].levels->records()});
  }
  return manifest;
}

Result<> Catalog::write(const Manifest& manifest) {
  IoResult<> saved = manifest.save(*options_.file_system, options_.path);
  if (!saved && is_out_of_descriptors(saved.error())) {
    store_.close_cached_files();
    saved = manifest.save(*options_.file_system, options_.path);
  }
  if (saved) return {};
  const Error error = saved.error();
  poison_.set("manifest persist", error.message());
  return fail(error);
}

void Catalog::enter(std::unique_ptr<ColumnFamily> family, std::shared_ptr<const Levels> levels) {
  INVARIANT(family->slot == families_.size(), "families take the slots in order");
  view_.update([&](View& view) { view.push_back({{family->active}, std::move(levels)}); });
  WriteLock lock(names_mutex_);
  by_name_[family->name()] = family.get();
  families_.push_back(std::move(family));
}

}  // namespace kelbrant::rivize
