#include "rivize/levels/part_mover.h"

#include <algorithm>
#include <map>
#include <unordered_map>

#include <fmt/core.h>

#include "base/text/text.h"
#include "rivize/common/prefix_rules.h"
#include "rivize/levels/age.h"

namespace kelbrant::rivize {
namespace {

constexpr size_t kCopyBufferSize = 1 << 20;

// The tables of one partition, in key order.
using Part = std::vector<TableRef>;

// The tier of each listed table, by its id.
using Places = std::unordered_map<uint64_t, const Tier*>;

// Two tiers can lead to one directory, by their spelling or through a link or mount. A table there
// must not be copied over itself, or be taken for its own stray copy.
Result<bool> is_same_place(const Tier& a, const Tier& b, std::string_view family) {
  if (&a == &b) return true;
  const FileInfo first = TRY(a.file_system->stat(a.family_dir(family)));
  const FileInfo second = TRY(b.file_system->stat(b.family_dir(family)));
  return first.identity == second.identity;
}

std::map<std::string, Part> bottom_parts(const Levels& levels) {
  std::map<std::string, Part> parts;
  for (const TableRef& table : levels.level(levels.depth() - 1)) {
    if (const auto& name = table->meta().partition) parts[*name].push_back(table);
  }
  return parts;
}

// The rule by which the part is to move now, if any.
const TierRule* due_rule(const ColumnFamilyConfig& config, const Part& part, int64_t now_ns) {
  const SstMeta& first = part.front()->meta();
  const TierRule* const rule = matching_rule(config.tier_rules, first.smallest);
  if (rule == nullptr || rule->tier == kHomeTier || rule->tier == first.tier) return nullptr;
  const bool ready = std::ranges::all_of(part, [&](const TableRef& table) {
    const SstMeta& meta = table->meta();
    return meta.tier == first.tier && meta.created_ns &&
           is_older_than(*meta.created_ns, rule->min_age, now_ns);
  });
  return ready ? rule : nullptr;
}

Result<> copy_file(FileSystem& from, const std::string& from_path, FileSystem& to,
                   const std::string& to_path) {
  const std::unique_ptr<File> source = TRY(from.open(from_path, OpenMode::kRead));
  const std::unique_ptr<File> copy = TRY(to.open(to_path, OpenMode::kReplace));
  const uint64_t size = TRY(source->size());
  Bytes buffer;
  for (uint64_t offset = 0; offset < size; offset += buffer.size()) {
    buffer.resize(std::min<uint64_t>(size - offset, kCopyBufferSize));
    TRY(source->read_exact_at(offset, buffer));
    TRY(copy->write_at(offset, buffer));
  }
  TRY(copy->sync());
  TRY(copy->close());
  return {};
}

// Gives the added tables the content of the removed ones; false if the host stopped it.
Result<bool> copy_tables(const LevelEdit& edit, const Tier& tier, const std::string& dir,
                         LevelHost& host) {
  for (size_t i = 0; i < edit.added.size(); ++i) {
    if (host.stopping()) return false;
    const TableFiles& from = edit.removed[i]->files();
    const TableFiles& to = edit.added[i]->files();
    TRY(copy_file(from.file_system, from.klog, to.file_system, to.klog));
    if (edit.added[i]->meta().vlog_bytes == 0) continue;
    TRY(copy_file(from.file_system, from.vlog, to.file_system, to.vlog));
  }
  TRY(tier.file_system->sync_dir(dir));
  return true;
}

// False if the part stays where it is for now.
Result<bool> relocate(const TableSpace& space, LevelHost& host, const Part& part,
                      const std::string& tier_name) {
  const TableStore& store = *space.store;
  const Tier* const tier = store.find_tier(tier_name);
  if (tier == nullptr) {
    return fail(
        Error(Error::Kind::kInvalidArgs, fmt::format("unknown tier {}", quoted_text(tier_name))));
  }
  const std::string dir = tier->family_dir(space.family);
  TRY(tier->file_system->create_dirs(dir));
  const Tier& origin = store.resolve(part.front()->meta().tier);
  if (TRY(is_same_place(*tier, origin, space.family))) return false;

  LevelEdit edit{.removed = part};
  for (const TableRef& table : part) {
    SstMeta meta = table->meta();
    meta.tier = tier_name;
    edit.added.push_back(std::make_shared<const Table>(space, std::move(meta), table->kept_for()));
    // Files of the same names, from before the table left this tier, are still to be deleted.
    if (store.awaits_removal(edit.added.back()->files().klog)) return false;
  }
  if (auto copied = copy_tables(edit, *tier, dir, host); !copied || !*copied) {
    for (const TableRef& copy : edit.added) copy->discard();
    return copied;
  }
  TRY(host.replace(edit));
  return true;
}

// A file is a stray copy only if the table is where its record says. If it is not, because a tier
// was renamed or is not mounted, this may be the only one.
bool is_stray_copy(const Tier& found_on, const Tier& recorded, std::string_view family,
                   uint64_t id) {
  if (is_same_place(found_on, recorded, family).value_or(true)) return false;
  const TableFiles original(*recorded.file_system, recorded.family_dir(family), id);
  return original.file_system.stat(original.klog).has_value();
}

void sweep_family(const TableStore& store, const Places& places, std::string_view family,
                  const Tier& tier) {
  const std::string dir = tier.family_dir(family);
  for (const std::string& name : tier.file_system->list(dir).value_or(std::vector<std::string>())) {
    const std::optional<uint64_t> id = table_id_of(name);
    if (!id) continue;
    // An unlisted file on another tier may belong to another database.
    const auto place = places.find(*id);
    const bool orphan = place == places.end() ? &tier == &store.home()
                                              : is_stray_copy(tier, *place->second, family, *id);
    if (orphan) (void)tier.file_system->remove(dir + '/' + name);
  }
}

}  // namespace

Result<uint64_t> move_parts(const TableSpace& space, LevelHost& host) {
  if (space.config.tier_rules.empty()) return 0;
  const int64_t now_ns = space.store->clock().now_ns();
  const std::map<std::string, Part> parts = bottom_parts(*host.levels());
  uint64_t moved = 0;
  for (const auto& [name, part] : parts) {
    if (const TierRule* rule = due_rule(space.config, part, now_ns)) {
      moved += TRY(relocate(space, host, part, rule->tier));
    }
  }
  return moved;
}

Result<> sweep_orphans(const TableStore& store, const Manifest& manifest) {
  // Without this, a power cut could bring back an older MANIFEST that lists files deleted here.
  TRY(store.home().file_system->sync_dir(store.home().root));
  // Of all families together, as two of them can share a directory: "a" and "a/", say.
  Places places;
  for (const CfManifest& family : manifest.column_families) {
    for (const SstMeta& table : family.tables) places[table.id] = &store.resolve(table.tier);
  }
  for (const CfManifest& family : manifest.column_families) {
    for (const Tier& tier : store.tiers()) sweep_family(store, places, family.name, tier);
  }
  return {};
}

}  // namespace kelbrant::rivize
