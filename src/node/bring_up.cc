#include "node/bring_up.h"

#include <algorithm>
#include <ranges>

#include "base/build_info/build_info.h"
#include "base/log.h"
#include "edge/reflection.h"
#include "node/port_threads.h"
#include "raft/net/shard_host.h"
#include "storage/budget.h"

namespace kelbrant::node {

#define STEP_FILE(name) StepFile name();
#include "node/step_files.inc"
#undef STEP_FILE

namespace {

bool is_in_cluster(const Node& node) { return node.handles.find<raft::ShardHost>() != nullptr; }

void print_tls_status(const raft::NodeTls* tls, const std::string& data_dir) {
  if (tls == nullptr) {
    progress_line("kelbrant serve: TLS OFF (plaintext) — pass --tls auto|manual to enable");
  } else if (const auto* pinned = std::get_if<raft::Pinned>(&tls->peer_trust)) {
    progress_line("kelbrant serve: TLS ON (auto) — CA {}/tls/ca.crt — fingerprint sha256 {}",
                  data_dir, tls->ca_fingerprint().value_or("<unknown>"));
    if (pinned->accept_first) {
      progress_line(
          "kelbrant serve: --tls-accept-first — unknown peers are PINNED on first contact; drop "
          "the flag once the cluster has formed");
    }
  } else {
    progress_line("kelbrant serve: TLS ON (manual) — {}",
                  tls->ca_pem ? "raft peers require a CA-verified client certificate"
                              : "no --tls-ca: serve-only (this node cannot dial peers)");
  }
}

StartResult<> run_steps(Node& node) {
  std::vector<StepFile> files = {
#define STEP_FILE(name) name(),
#include "node/step_files.inc"
#undef STEP_FILE
  };
  std::ranges::stable_sort(files, {}, &StepFile::step);
  for (const StepFile& file : files) {
    if (is_in_cluster(node) || file.runs == Runs::kEverywhere) TRY(file.run(node));
  }
  return {};
}

}  // namespace

Node::~Node() {
  while (!workers.empty()) workers.pop_back();
}

StartResult<std::unique_ptr<edge::Server>> bring_up(Node& node) {
  print_tls_status(node.tls.get(), node.config.data_dir);
  log_line("kelbrant {}", build_info::line());
  edge::Listener listener = TRY(edge::Listener::bind(node.config.listen));
  node.config.listen = listener.address();
  TRY(run_steps(node));

  const auto gate = node.handles.find<const edge::Gate>();
  if (is_in_cluster(node) && node.config.cluster.custodian_pubkey && !gate) {
    return fail(StartError("--custodian-pubkey is given, but no step has offered a gate"));
  }
  edge::ServerOptions options{.gate = gate,
                              .host_names = node.config.cluster.host_names(),
                              .metrics = node.handles.find<edge::RpcMetrics>(),
                              .io_threads = storage::CpuBudget::global().cores(),
                              .threads = plan_port_threads(storage::MemoryBudget::global(),
                                                           storage::BudgetSources::of_process())};
  if (node.tls) options.tls = node.tls->server_config();
  service::add_methods(node.handles, node.routes);
  edge::add_reflection(node.routes);
  return TRY(edge::Server::start(std::move(listener), std::move(node.routes), std::move(options)));
}

}  // namespace kelbrant::node
