#include "cli/keygen.h"

#include <cerrno>
#include <filesystem>
#include <string>
#include <utility>

#include <fmt/format.h>
#include <unistd.h>

#include "authz/keys/did.h"
#include "authz/keys/key_file.h"
#include "base/files/file.h"
#include "base/files/private_file.h"
#include "base/log.h"
#include "base/result.h"
#include "base/text/hex.h"
#include "cli/options.h"

namespace kelbrant::cli {
namespace {

constexpr std::string_view kReadme =
    R"README(kelbrant cluster custodian keychain (minted by `kelbrant keygen`)
================================================================

custodian.key  the SECRET Ed25519 seed, 64 hex chars, mode 0600.
               Pass to the server as `--custodian-key /path/to/custodian.key`.
               Never commit it: whoever has it can grant every right. The
               repository ignores the default directory `keys` for that reason.

custodian.pub  the public Ed25519 verifying key, 64 hex chars.
               Pass to the server as `--custodian-pubkey "$(cat custodian.pub)"`.
               It is safe to publish: it is the cluster's trust anchor.

The server derives the public key from the seed, and refuses to start with a
`--custodian-key` and a `--custodian-pubkey` that disagree.

Minting an operator UCAN token
------------------------------
`kelbrant keygen` mints only this keychain. An operator's token is a delegation,
signed with the seed in custodian.key, to the operator's did:key over a command
such as /admin or /memory:

    kelbrant keygen --identity --out operator
    kelbrant delegate --to did:key:z6Mk... --command /admin \
        --custodian-key custodian.key --expires 30d --out admin.json
)README";

using Written = Result<void, std::string>;

template <typename... Args>
std::unexpected<std::string> failure(fmt::format_string<Args...> format, Args&&... args) {
  return fail(fmt::format(format, std::forward<Args>(args)...));
}

// A crash leaves the old file or the new one.
Written write_secret(const std::string& path, ByteView content) {
  const auto written = replace_file_with_mode(path, content, 0600);
  if (!written) return failure("cannot write {}: {}", path, written.error().message());
  return {};
}

Written write_public(const std::string& path, std::string_view content) {
  const auto written = FileSystem::real().replace_file(path, path + ".tmp", content);
  if (!written) return failure("cannot write {}: {}", path, written.error().message());
  return {};
}

Written make_directory(const std::string& dir) {
  const auto created = FileSystem::real().create_dirs(dir);
  if (!created) return failure("cannot create key dir {}: {}", dir, created.error().message());
  return {};
}

// Each returns what to tell the user.

Result<std::string, std::string> make_keychain(const std::string& dir, ByteView digits,
                                               const authz::Ed25519PublicKey& public_key) {
  TRY(make_directory(dir));
  const std::filesystem::path folder = dir;
  const std::string key = folder / "custodian.key", pub = folder / "custodian.pub";
  const std::string public_digits = to_hex(as_view(public_key));
  TRY(write_secret(key, digits));
  TRY(write_public(pub, public_digits + '\n'));
  TRY(write_public(folder / "README", kReadme));
  return fmt::format(
      "custodian seed   -> {} (SECRET, 0600)\n"
      "custodian pubkey -> {}\n"
      "custodian pubkey: {}\n",
      key, pub, public_digits);
}

Result<std::string, std::string> make_identity(const std::string& dir, ByteView digits,
                                               const authz::Ed25519PublicKey& public_key) {
  TRY(make_directory(dir));
  const std::string key = std::filesystem::path(dir) / "identity.key";
  TRY(write_secret(key, digits));
  return fmt::format(
      "identity seed -> {0} (SECRET, 0600)\n"
      "did:key: {1}\n"
      "\n"
      "Send that did:key to a custodian to be delegated to:\n"
      "  kelbrant delegate --to {1} --command /memory --group <name> \\\n"
      "      --custodian-key custodian.key --expires 30d --out grant.json\n"
      "Then sub-delegate the grant to an agent:\n"
      "  kelbrant delegate --chain-from grant.json --key {0} --to <agent did:key> --expires 7d\n",
      key, authz::KelbrantDid::of_key(public_key).to_text());
}

}  // namespace

ExitStatus run_keygen(Words words) {
  const auto options = Options::parse("keygen", words);
  if (!options) {
    log_line("kelbrant keygen: {}", options.error());
    return kUsageError;
  }

  authz::Seed seed;
  if (::getentropy(seed.bytes.data(), seed.bytes.size()) != 0) {
    log_line("kelbrant keygen: failed to draw OS entropy: {}",
             IoError::from_errno(errno).message());
    return kFailure;
  }
  authz::SeedDigits digits;
  authz::write_digits(seed, digits);
  const auto public_key = authz::Ed25519SigningKey::from_seed(seed.bytes).public_key();
  const auto make = options->has("--identity") ? make_identity : make_keychain;
  const auto told = make(options->get("--out").value_or("keys"), digits.view(), public_key);
  if (!told) {
    log_line("kelbrant keygen: {}", told.error());
    return kFailure;
  }
  return print(*told);
}

}  // namespace kelbrant::cli
