#include "node/bare_server.h"

#include <memory>

#include <fmt/core.h>
#include <unistd.h>

#include "base/build_info/build_info.h"
#include "base/log.h"
#include "cluster/coordinator.h"
#include "edge/reflection.h"
#include "edge/server.h"
#include "exec/engine.h"
#include "node/port_threads.h"
#include "node/retrieval_tuning.h"
#include "service/methods.h"
#include "settings/resolver.h"

namespace kelbrant::node {
namespace {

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

Result<void, StartError> serve(const BareServerConfig& config) {
  exec::EngineResult<std::shared_ptr<exec::Engine>> engine = exec::Engine::open(config.data_dir);
  if (!engine) {
    return fail(StartError(
        fmt::format("failed to open store at {}: {}", config.data_dir, engine.error().message())));
  }
  const std::shared_ptr<const raft::NodeTls> tls = TRY(config.cluster.node_tls(config.data_dir));
  if (config.cluster.custodian_pubkey) {
    log_line(
        "kelbrant serve: warning: --minimal has no access gate; --custodian-pubkey is ignored");
  }
  progress_line("kelbrant serve: listening on {} (single shard)", config.listen);
  print_tls_status(tls.get(), config.data_dir);
  log_line("kelbrant {}", build_info::line());

  edge::Listener listener = TRY(edge::Listener::bind(config.listen));
  const auto settings = std::make_shared<settings::Resolver>();
  const RetrievalTuningWatcher tuning(settings, {*engine});
  service::Collaborators collaborators;
  collaborators.add(std::make_shared<cluster::Coordinator>(*engine)).add(settings);
  edge::Routes routes;
  service::add_methods(collaborators, routes);
  edge::add_reflection(routes);

  edge::ServerOptions options{.metrics = std::make_shared<edge::RpcMetrics>(),
                              .io_threads = storage::CpuBudget::global().cores(),
                              .threads = plan_port_threads(storage::MemoryBudget::global(),
                                                           storage::BudgetSources::of_process())};
  if (tls) options.tls = tls->server_config();
  const std::unique_ptr<edge::Server> server =
      TRY(edge::Server::start(std::move(listener), std::move(routes), std::move(options)));
  while (true) ::pause();
}

}  // namespace

StartError run_bare_server(const BareServerConfig& config) { return serve(config).error(); }

}  // namespace kelbrant::node
