#include "cli/commands.h"

#include <algorithm>

namespace kelbrant::cli {
namespace {

constexpr bool kRequired = true;

constexpr OptionSpec kServeOptions[] = {
    {"--data-dir <path>", "", "On-disk store directory for this node.", kRequired},
    {"--listen <addr>", "",
     "Address the gRPC service binds (host:port). The host is an IP address.", kRequired},
    {"--config <path>", "",
     "YAML config file (as written by `kelbrant config export`), layered UNDER env and flags. "
     "Defaults to the platform config path; KELBRANT_CONFIG overrides it."},
    {"--node-id <u64>", "",
     "This node's raft id (env: KELBRANT_NODE_ID). Unset runs the single-node path; must appear in "
     "--peers when set."},
    {"--peers <id=addr,...>", "",
     "Cluster membership (env: KELBRANT_PEERS). Empty runs single-node; a non-empty value takes "
     "the real cluster path."},
    {"--meta-members <id,...>", "",
     "Meta group (group 0) membership (env: KELBRANT_META_MEMBERS). Empty with --peers set "
     "defaults to the full peer set."},
    {"--owner-shards <n>", "0",
     "Number of owner shards to place at bootstrap (0 is treated as 1). With --peers, 0 means one "
     "for each of them."},
    {"--ui-listen <addr>", "0.0.0.0:8080", "Address the embedded admin UI binds."},
    {"--no-ui", "", "Disable the embedded admin UI entirely."},
    {"--minimal", "",
     "Run the bare single-shard M1 engine (no meta group / enrichment / embedder). Only meaningful "
     "with no cluster flags."},
    {"--no-auto-balance", "",
     "Opt out of automatic shard placement and auto-split (guardrails stay). Replicas and leaders "
     "still move as nodes come and go."},
    {"--tls <off|auto|manual>", "off",
     "Inter-node transport security. 'off' is plaintext; 'auto' mints its own certs; 'manual' "
     "takes --tls-cert/--tls-key/--tls-ca. With --custodian-pubkey and several nodes it must be "
     "given."},
    {"--tls-accept-first", "",
     "(auto) Pin unknown peers on first contact; drop once the cluster forms."},
    {"--tls-san <a,b>", "",
     "(auto) Extra SANs for the minted certificate. In every mode also hosts of web pages that may "
     "call a node without a custodian."},
    {"--tls-cert <file>", "", "(manual) Server certificate. Required with --tls manual."},
    {"--tls-key <file>", "", "(manual) Private key. Required with --tls manual."},
    {"--tls-ca <file>", "",
     "(manual) Cluster trust root; required with --peers so this node can dial."},
    {"--custodian-pubkey <hex>", "",
     "Ed25519 anchor for the UCAN proof-of-access gate. Unset leaves the gate OFF. A public key, "
     "not a secret."},
    {"--custodian-key <file>", "", "Custodian seed file, for on-node delegation minting."},
};

constexpr ExampleSpec kServeExamples[] = {
    {"single node, full pipeline + admin UI (zero config):",
     "kelbrant serve --data-dir ./data --listen 0.0.0.0:50051"},
    {"three-node cluster (identity from the environment):",
     "KELBRANT_NODE_ID=0 "
     "KELBRANT_PEERS=0=http://node-0:50051,1=http://node-1:50051,2=http://node-2:50051 kelbrant "
     "serve --data-dir ./data --listen 0.0.0.0:50051"},
    {"layer a config file under env + flags:",
     "kelbrant serve --data-dir ./data --listen 0.0.0.0:50051 --config "
     "~/.config/kelbrant/config.yaml"},
};

constexpr OptionSpec kKeygenOptions[] = {
    {"--out <dir>", "keys", "Directory to write the keychain into."},
    {"--identity", "",
     "Mint a PRINCIPAL key instead of the cluster trust root: writes `identity.key` (0600) and "
     "prints its `did:key`. That did:key is what a custodian delegates TO, and the seed is what "
     "`delegate --chain-from --key` signs a sub-delegation with."},
};

constexpr ExampleSpec kKeygenExamples[] = {
    {"", "kelbrant keygen --out ./keys"},
    {"mint your own principal identity (not the cluster trust root):",
     "kelbrant keygen --identity --out ./keys"},
};

constexpr OptionSpec kDelegateOptions[] = {
    {"--to <did:key>", "", "Operator's did:key (from the console's sign-in screen).", kRequired},
    {"--custodian-key <file>", "", "The cluster custodian seed file (keygen's custodian.key).",
     kRequired},
    {"--command <path>", "/admin", "The command to grant."},
    {"--group <name>", "",
     "Workspace group to root the chain at, by NAME (derives the subject DID). Required for any "
     "non-/admin command unless --subject is given. Like /admin, /inference needs none."},
    {"--subject <did>", "did:kelbrant:group:0 (for /admin)",
     "The subject DID to root the chain at. Mutually exclusive with --group. /inference has the "
     "same default as /admin."},
    {"--pack-cid <cid>", "",
     "Pin to an exact artifact for single-artifact ops (RemovePack, and the unmounted-pack "
     "branches of GetPack/ForkPack). Repeatable. NOTE: a pinned delegation ONLY works for calls "
     "carrying that CID — mint a separate unpinned one for list/mount."},
    {"--diff-cid <cid>", "",
     "Pin a DiffPacks pair; pass exactly twice (base then target). Cannot be combined with "
     "--pack-cid: policy predicates are ANDed and every selector must resolve, so one delegation "
     "pins one call shape."},
    {"--expires <dur>", "never", "Expiry from now, e.g. 30d / 24h / 90m / 3600s."},
    {"--out <file>", "stdout", "Write the delegation JSON here."},
    {"--chain-from <file>", "",
     "SUB-DELEGATE instead of minting from the custodian: pass a grant you already hold (the JSON "
     "this command wrote for you) and sign the next hop with --key. Takes its subject and "
     "authority from that grant, so --custodian-key/--subject/--group do not apply and --command "
     "may only NARROW what you hold. --expires is required."},
    {"--key <file>", "",
     "With --chain-from: YOUR Ed25519 seed — the key the grant was issued to (`kelbrant keygen "
     "--identity` mints one). 32 raw bytes or 64 hex chars."},
};

constexpr ExampleSpec kDelegateExamples[] = {
    {"grant an operator /admin for 30 days:",
     "kelbrant delegate --to did:key:z6Mk... --command /admin --custodian-key ./keys/custodian.key "
     "--expires 30d --out admin.deleg.json"},
    {"grant the admin console the Radizezur surface for one workspace:",
     "kelbrant delegate --to did:key:z6Mk... --command /memory/pack --group my-project "
     "--custodian-key ./keys/custodian.key --out pack.deleg.json"},
    {"pin a delegation to a version pair so the console can diff them:",
     "kelbrant delegate --to did:key:z6Mk... --command /memory/pack/read --group my-project "
     "--diff-cid bafkr4i...old --diff-cid bafkr4i...new --custodian-key ./keys/custodian.key --out "
     "diff.deleg.json"},
    {"sub-delegate a grant you hold to an agent (no custodian key needed):",
     "kelbrant delegate --chain-from grant.json --key ./keys/identity.key --to "
     "did:key:z6Mk...agent --expires 7d --out chain.json"},
};

constexpr ExampleSpec kConfigExamples[] = {
    {"write a config file and boot from it:",
     "kelbrant config export > ~/.config/kelbrant/config.yaml"},
};

constexpr OptionSpec kConfigExportOptions[] = {
    {"--out <file>", "stdout", "Write the YAML to <file> instead of stdout."},
};

constexpr ExampleSpec kConfigExportExamples[] = {
    {"", "kelbrant config export --out ~/.config/kelbrant/config.yaml"},
};

constexpr ExampleSpec kConfigShowExamples[] = {
    {"", "KELBRANT_ENRICH_LANES=8 kelbrant config show"},
};

constexpr OptionSpec kAdminWipeOptions[] = {
    {"--group <id>", "", "Flush exactly this group's data."},
    {"--all", "", "Flush EVERY group on every owner shard (fresh-dataset reset)."},
    {"--confirm", "", "Actually perform the wipe (required to destroy data)."},
    {"--addr <uri>", "http://127.0.0.1:50051", "Node to dial."},
    {"--token <bearer>", "", "Authorization metadata for a gated deployment."},
};

constexpr ExampleSpec kAdminWipeExamples[] = {
    {"preview a full reset (no data touched):", "kelbrant admin wipe --all"},
    {"actually reset the whole dataset on a remote node:",
     "kelbrant admin wipe --all --confirm --addr http://node-0:50051"},
    {"flush a single tenant group:", "kelbrant admin wipe --group acme --confirm"},
};

constexpr OptionSpec kAdminMergeEntitiesOptions[] = {
    {"--group <id>", "", "The group the winner and every loser belong to.", kRequired},
    {"--winner <uuid>", "", "The entity that survives; it keeps its uuid, name and summary.",
     kRequired},
    {"--loser <uuid>", "", "An entity to fold into the winner. Repeat for several.", kRequired},
    {"--reason <text>", "", "Audit text recorded on the replicated merge command."},
    {"--confirm", "", "Actually perform the merge (required to change data)."},
    {"--addr <uri>", "http://127.0.0.1:50051", "Node to dial."},
    {"--token <bearer>", "", "Authorization metadata for a gated deployment."},
};

constexpr ExampleSpec kAdminMergeEntitiesExamples[] = {
    {"preview the merge (nothing is written):",
     "kelbrant admin merge-entities --group acme --winner 0195c0de-0000-0000-0000-0000000000b1 "
     "--loser 0195c0de-0000-0000-0000-0000000000b2"},
    {"perform it, with an audit reason:",
     "kelbrant admin merge-entities --group acme --winner 0195c0de-0000-0000-0000-0000000000b1 "
     "--loser 0195c0de-0000-0000-0000-0000000000b2 --reason 'B-29 fragmentation' --confirm"},
};

constexpr ExampleSpec kManualExamples[] = {
    {"", "kelbrant manual > KELBRANT.md"},
};

constexpr CommandSpec kCommands[] = {
    {"serve", "Run a node: the gRPC service + admin UI, with the full memory pipeline",
     "serve --data-dir <path> --listen <addr> [options]",
     "Boots a kelbrant node. With no cluster flags it stands up a self-contained single-node "
     "cluster — the full memory pipeline (enrichment, dreams) plus the embedded admin UI — so "
     "kelbrant works out of the box with zero configuration. Enrichment and dreams begin once a "
     "provider of language models "
     "is configured; a new node has none. `--minimal` "
     "opts back into the bare single-shard M1 engine. Any cluster flag "
     "(`--peers`/`--node-id`/`--meta-members`, or their `KELBRANT_*` env equivalents) takes the "
     "real multi-raft cluster path. Configuration precedence, highest first: CLI flag > KELBRANT_* "
     "env > config file (`--config`) > built-in default.",
     kServeOptions, kServeExamples},
    {"keygen", "Mint a cluster custodian Ed25519 keychain (or --identity, a principal key)",
     "keygen [--identity] [--out <dir>]",
     "Writes a custodian keychain into a directory: the secret seed to `custodian.key` (0600) and "
     "the public verifying key to `custodian.pub`. The seed feeds the server's `--custodian-key`; "
     "the public key feeds `--custodian-pubkey`. The two always agree because the pubkey is "
     "derived from the seed exactly as the server derives it.",
     kKeygenOptions, kKeygenExamples},
    {"delegate", "Mint a custodian→operator UCAN delegation, or --chain-from one you hold",
     "delegate --to <did:key> --custodian-key <file> [options]",
     "Signs a UCAN delegation from the cluster custodian to an operator's `did:key`, over a "
     "command (default `/admin`). The output is a small JSON document — the base64 (cid, envelope) "
     "proof pair — that the operator imports into the admin console. The envelope is "
     "byte-identical to what the node's UcanVerifyLayer verifies.",
     kDelegateOptions, kDelegateExamples},
    {"config",
     "Inspect the node's configuration surface (env vars + serve flags)",
     "config <command>",
     "kelbrant is configured by KELBRANT_* environment variables and `kelbrant serve` flags "
     "layered over built-in defaults. This command documents that surface. `config export` writes "
     "a documented YAML reference of every setting; that same file can be handed to `kelbrant "
     "serve --config` (it round-trips).",
     {},
     kConfigExamples},
    {"config export", "Write a documented YAML reference of every operational setting",
     "config export [--out <file>]",
     "Emits a comment block per setting (what it does, its type, its mutability) then `key: value  "
     "# from: <layer>`, where <layer> is `default` or `env` (a KELBRANT_* var set now). Valid "
     "YAML, and re-feedable to `kelbrant serve --config <file>`.",
     kConfigExportOptions, kConfigExportExamples},
    {"config show",
     "Print the settings whose value differs from the default",
     "config show",
     "Prints a table (SETTING, VALUE, SOURCE, MUTABILITY) of only the settings a KELBRANT_* "
     "override changed in this environment. Prints a one-line notice if nothing is overridden.",
     {},
     kConfigShowExamples},
    {"admin", "Operator control-plane commands over a running node", "admin <command>",
     "Talks to a running node's AdminService over gRPC: the wipe command and the "
     "entity-fragmentation repair (merge-entities)."},
    {"admin wipe", "Flush a group namespace (or the whole dataset) — DESTRUCTIVE",
     "admin wipe (--group <id> | --all) [--confirm] [options]",
     "Flushes a group's data (or every group) on the running cluster; a single call from any node "
     "reaches every target shard's leader. Destructive and irreversible, so without --confirm it "
     "is a DRY RUN that prints what it would do and changes nothing.",
     kAdminWipeOptions, kAdminWipeExamples},
    {"admin merge-entities", "Fold fragmented entity nodes into one — DESTRUCTIVE",
     "admin merge-entities --group <id> --winner <uuid> --loser <uuid> [--loser <uuid>]... "
     "[--confirm] [options]",
     "Repairs entity fragmentation: one real-world object extracted as several entity nodes, "
     "splitting its facts between them so retrieval finds a fraction of what it should. Every edge "
     "incident to a loser is repointed at the winner, provenance is unioned, each loser is stamped "
     "`superseded_by` and dropped from the vector and fulltext indexes, and its name folds into "
     "the winner's aliases. Losers are never deleted. Destructive and hard to reverse (there is no "
     "un-merge), so without --confirm this is a server-computed DRY RUN: it prints exactly which "
     "edges and aliases would move and writes nothing.",
     kAdminMergeEntitiesOptions, kAdminMergeEntitiesExamples},
    {"manual",
     "Print the full CLI reference (every command, option, setting) as Markdown",
     "manual",
     "Generated from the command model and the settings catalog, so it is exhaustive and cannot "
     "drift. Pipe it to a file or a model: `kelbrant manual > KELBRANT.md`.",
     {},
     kManualExamples},
    {"version", "Print version information", "version"},
    {"help", "Print this help, or the help of a given command", "help [<command>]"},
};

}  // namespace

std::span<const CommandSpec> all_commands() { return kCommands; }

const CommandSpec* find_command(std::string_view name) {
  const auto* const command = std::ranges::find(kCommands, name, &CommandSpec::name);
  return command == std::end(kCommands) ? nullptr : command;
}

}  // namespace kelbrant::cli
