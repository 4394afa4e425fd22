#include "rivize/engine/catalog.h"

#include <algorithm>
#include <map>
#include <utility>

#include "rivize/common/descriptors.h"

namespace kelbrant::rivize {

Catalog::Catalog(const Options& options, TableStore& store, Poison& poison, CurrentView& view,
                 Snapshots& snapshots)
    : options_(options),
      store_(store),
      poison_(poison),
      view_(view),
      snapshots_(snapshots),
      wal_layout_(requested_layout(options)) {}

void Catalog::resume(const Manifest& manifest) {
  next_table_id_ = std::max<uint64_t>(manifest.next_file, 1);
  MutexLock lock(manifest_mutex_);
  flushed_seq_ = manifest.last_seq;
  if (manifest.column_families.empty()) return;  // then the layout is still free
  wal_layout_ = manifest.wal_layout;
  tells_what_is_flushed_ = manifest.tells_what_is_flushed();
}

void Catalog::restore(std::unique_ptr<ColumnFamily> family, const CfManifest& record) {
  MutexLock lock(manifest_mutex_);
  enter(std::move(family), record);
}

Result<> Catalog::end_adoption(uint64_t flushed_seq) {
  {
    MutexLock lock(manifest_mutex_);
    wal_layout_ = requested_layout(options_);
    tells_what_is_flushed_ = true;
  }
  return install({}, flushed_seq);
}

Result<> Catalog::add(std::vector<std::unique_ptr<ColumnFamily>> families) {
  MutexLock lock(manifest_mutex_);
  Manifest manifest = manifest_of(*view_.get());
  for (const auto& family : families) {
    manifest.column_families.push_back(
        {.name = family->name(), .config = family->space.config.encode(), .flushed_seq = 0});
  }
  TRY(write(manifest));
  for (auto& family : families) enter(std::move(family), {});
  return {};
}

Result<> Catalog::install(std::span<const FamilyEdit> edits, uint64_t flushed_seq) {
  MutexLock lock(manifest_mutex_);
  View edited = *view_.get();
  for (const FamilyEdit& edit : edits) {
    FamilyView& family = edited[edit.family->slot];
    family.levels = family.levels->with(edit.tables);
    if (edit.flushed != nullptr) {
      family.flushed_seq = std::max(family.flushed_seq, edit.flushed->max_seq());
    }
  }
  Manifest manifest = manifest_of(edited);
  manifest.last_seq = std::max(flushed_seq_, flushed_seq);
  TRY(write(manifest));
  flushed_seq_ = manifest.last_seq;
  overdue_reader_ = find_overdue_reader(edited);
  // A rotation may have changed the memtables meanwhile, so all but these is taken over.
  view_.update([&](View& view) {
    for (const FamilyEdit& edit : edits) {
      FamilyView& family = view[edit.family->slot];
      family.levels = edited[edit.family->slot].levels;
      family.flushed_seq = edited[edit.family->slot].flushed_seq;
      std::erase_if(family.memtables, [&](const auto& held) { return held.get() == edit.flushed; });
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
  Manifest manifest{
      .next_file = next_table_id_, .last_seq = flushed_seq_, .wal_layout = wal_layout_};
  for (const auto& family : families_) {
    const FamilyView& current = view[family->slot];
    CfManifest& record = manifest.column_families.emplace_back();
    record.name = family->name();
    record.config = family->space.config.encode();
    record.tables = current.levels->records();
    if (tells_what_is_flushed_) record.flushed_seq = current.flushed_seq;
  }
  return manifest;
}

uint64_t Catalog::find_overdue_reader(const View& view) const {
  const Readers readers = snapshots_.readers();
  std::map<uint64_t, uint64_t> kept;  // bytes, by reader
  uint64_t all_kept = 0;
  uint64_t bytes = 0;
  for (const FamilyView& family : view) {
    bytes += family.levels->bytes();
    for (const Run run : family.levels->runs()) {
      for (const TableRef& table : run) {
        for (const auto& [reader, size] : table->kept_for()) {
          if (!readers.is_held(reader)) continue;
          kept[reader] += size;
          all_kept += size;
        }
      }
    }
  }
  if (all_kept <= std::max(options_.most_kept_for_readers, bytes - all_kept)) return 0;
  return std::ranges::max_element(kept, {}, [](const auto& of) { return of.second; })->first;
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

void Catalog::enter(std::unique_ptr<ColumnFamily> family, const CfManifest& record) {
  INVARIANT(family->slot == families_.size(), "families take the slots in order");
  std::shared_ptr<const Levels> levels = Levels::load(family->space, record.tables);
  view_.update([&](View& view) {
    view.push_back({{family->active}, std::move(levels), record.flushed_seq.value_or(0)});
  });
  WriteLock lock(names_mutex_);
  by_name_[family->name()] = family.get();
  families_.push_back(std::move(family));
}

}  // namespace kelbrant::rivize
