#include "inference/local/model_cache.h"

#include <algorithm>
#include <array>
#include <type_traits>
#include <utility>

#include <fmt/core.h>

#include "base/files/file.h"
#include "base/text/ascii.h"
#include "base/text/hex.h"
#include "base/text/text.h"
#include "inference/local/hub.h"
#include "inference/local/local_model.h"

namespace kelbrant::inference {
namespace {

template <typename T = void>
using Outcome = kelbrant::Result<T, std::string>;

// The answer for the first one names the commit for the others.
constexpr std::array<std::string_view, 3> kFiles{"config.json", "tokenizer.json",
                                                 "model.safetensors"};
constexpr std::string_view kUnfinished = ".download";

// Guards against path traversal: names become parts of paths and URLs.
bool is_name(std::string_view text, size_t most_parts) {
  size_t parts = 0;
  while (true) {
    const size_t end = text.find('/');
    const std::string_view part = text.substr(0, end);
    const bool is_plain = std::ranges::all_of(part, [](char c) {
      return (c >= '0' && c <= '9') || (to_lower(c) >= 'a' && to_lower(c) <= 'z') ||
             std::string_view("._-").contains(c);
    });
    if (part.empty() || !is_plain || part == "." || part == ".." || ++parts > most_parts) {
      return false;
    }
    if (end == std::string_view::npos) return true;
    text.remove_prefix(end + 1);
  }
}

bool is_commit(std::string_view text) {
  return text.size() == 40 && std::ranges::all_of(text, [](char c) { return hex_digit(c) >= 0; });
}

template <typename T>
Outcome<T> at(const std::string& path, IoResult<T> result) {
  if (!result) return fail(fmt::format("{}: {}", path, result.error().message()));
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return std::move(*result);
  }
}

struct Place {
  std::string repository;
  std::string snapshots = repository + "/snapshots";
  std::string refs = repository + "/refs";

  static std::optional<Place> of(const std::string& directory, std::string_view model_id,
                                 std::string_view revision) {
    constexpr size_t kAny = std::string_view::npos;
    if (!is_name(model_id, 2) || !is_name(revision, kAny)) return std::nullopt;
    std::string name = "models--";
    for (const char c : model_id) c == '/' ? name += "--" : name += c;
    return Place{directory + '/' + name};
  }
};

bool is_whole(const std::string& folder) {
  return std::ranges::all_of(kFiles, [&](std::string_view file) {
    const auto info = FileSystem::real().stat(fmt::format("{}/{}", folder, file));
    return info && !info->is_directory;
  });
}

// Removes what an unfinished download has left.
Outcome<> remove_unfinished(const std::string& snapshots) {
  FileSystem& files = FileSystem::real();
  for (const std::string& name : TRY(at(snapshots, files.list(snapshots)))) {
    if (!name.ends_with(kUnfinished)) continue;
    const std::string folder = snapshots + '/' + name;
    for (const std::string& file : TRY(at(folder, files.list(folder)))) {
      TRY(at(folder, files.remove(folder + '/' + file)));
    }
    TRY(at(folder, files.remove(folder)));
  }
  return {};
}

// `folder` may exist already, with a part of the files.
Outcome<> publish(const std::string& unfinished, const std::string& folder) {
  FileSystem& files = FileSystem::real();
  TRY(at(unfinished, files.sync_dir(unfinished)));
  if (!files.stat(folder)) {
    TRY(at(folder, files.rename(unfinished, folder)));
  } else {
    for (const std::string_view file : kFiles) {
      TRY(at(folder, files.rename(fmt::format("{}/{}", unfinished, file),
                                  fmt::format("{}/{}", folder, file))));
    }
    TRY(at(folder, files.sync_dir(folder)));
    TRY(at(unfinished, files.remove(unfinished)));
  }
  return at(folder, files.sync_dir(parent_dir(folder)));
}

std::string_view or_main(std::string_view revision) { return revision.empty() ? "main" : revision; }

}  // namespace

ModelCache::ModelCache(std::string directory, std::chrono::seconds patience)
    : directory_(std::move(directory)), patience_(patience) {}

std::optional<std::string> ModelCache::cached_snapshot(std::string_view model_id,
                                                       std::string_view revision) const {
  revision = or_main(revision);
  const auto place = Place::of(directory_, model_id, revision);
  if (!place) return std::nullopt;
  std::string commit(revision);
  if (!is_commit(commit)) {
    constexpr uint64_t kMaxBytes = 256;
    const auto ref =
        FileSystem::real().read_file(fmt::format("{}/{}", place->refs, revision), kMaxBytes);
    if (!ref) return std::nullopt;
    commit = trim_white_space(*ref);
    if (!is_commit(commit)) return std::nullopt;
  }
  std::string folder = fmt::format("{}/{}", place->snapshots, commit);
  if (!is_whole(folder)) return std::nullopt;
  return folder;
}

kelbrant::Result<std::string, std::string> ModelCache::download_model(std::string_view model_id,
                                                                      std::string_view revision,
                                                                      std::stop_token stop) {
  revision = or_main(revision);
  if (auto cached = cached_snapshot(model_id, revision)) return std::move(*cached);
  const auto place = Place::of(directory_, model_id, revision);
  if (!place) {
    return fail(fmt::format("{} at {} is no model of the hub", quoted_text(model_id),
                            quoted_text(revision)));
  }
  FileSystem& files = FileSystem::real();
  TRY(at(place->snapshots, files.create_dirs(place->snapshots)));
  TRY(remove_unfinished(place->snapshots));
  const std::string unfinished = fmt::format("{}/new{}", place->snapshots, kUnfinished);
  TRY(at(unfinished, files.create_dir(unfinished)));

  std::string commit(revision);
  std::string folder;
  for (const std::string_view file : kFiles) {
    const HubRequest request{.model_id = model_id,
                             .revision = commit,
                             .file = file,
                             .patience = patience_,
                             .stop = stop};
    auto named = fetch_from_hub(request, fmt::format("{}/{}", unfinished, file));
    if (named && file == kFiles[0]) {
      if (!is_commit(*named)) named = fail(std::string("the hub names no commit"));
      commit = named.value_or("");
      folder = fmt::format("{}/{}", place->snapshots, commit);
      if (named && is_whole(folder)) break;  // cached already, for another revision
    }
    if (!named) {
      TRY(remove_unfinished(place->snapshots));
      return fail(std::move(named).error());
    }
  }
  if (!is_whole(folder)) TRY(publish(unfinished, folder));
  TRY(remove_unfinished(place->snapshots));
  if (revision != commit) {
    const std::string ref = fmt::format("{}/{}", place->refs, revision);
    TRY(at(ref, files.create_dirs(parent_dir(ref))));
    TRY(at(ref, files.replace_file(ref, ref + std::string(kUnfinished), commit)));
  }
  return folder;
}

kelbrant::Result<std::shared_ptr<const LoadedModel>, std::string> ModelCache::load(
    const std::string& folder) {
  return TRY(LocalModel::load(folder));
}

}  // namespace kelbrant::inference
