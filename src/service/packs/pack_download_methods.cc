// InstallPackFromUrl: a pack that the node downloads itself. Whoever runs the server at the other
// end may send anything, so the pack must be signed, whatever the group's policy says.

#include <algorithm>
#include <memory>
#include <utility>

#include "pack/fetch/fetcher.h"
#include "pack/install/installer.h"
#include "service/packs/pack_service.h"

namespace kelbrant::service {
namespace {

using Code = pack::PackFault::Code;

class PackDownloads {
 public:
  explicit PackDownloads(const Collaborators& node)
      : service_(node.packs), installer_(node.pack_installer), fetcher_(node.pack_fetcher) {}

  edge::Result<pb::InstalledPack> install(edge::Call& call,
                                          const pb::InstallPackFromUrlRequest& request) const {
    if (request.operation_id.empty() || request.operation_id.size() > kMaxOperationId) {
      return pack::refuse(Code::kMalformed);
    }
    const auto policy = TRY(service_->recipient_trust(call, request.recipient_group_id));
    pack::StagedArtifact artifact = TRY(download(call, request));
    pack::VerifiedStagedPack pack = TRY(service_->verify(call, artifact, policy, true));
    TRY(require_pack_authority(call, pack.pack_cid));
    if (!installer_) return pack::refuse(Code::kNotReady);
    // If the caller goes away, the node finishes the install later.
    return TRY(
        installer_->install(std::move(pack), std::move(artifact), request.url, call.stop_token()));
  }

 private:
  edge::Result<pack::StagedArtifact> download(edge::Call& call,
                                              const pb::InstallPackFromUrlRequest& request) const {
    const PackServiceConfig& config = service_->config();
    const pack::PackLimits limits = requested_limits(config.limits, request);
    pack::FetchLimits fetch = config.fetch;
    fetch.max_bytes = std::min(fetch.max_bytes, limits.max_artifact_bytes);
    pack::StagingSink sink = TRY(service_->staging().receive(
        {request.recipient_group_id, request.expected_pack_cid, limits}));
    TRY(fetcher_->fetch(request.url, fetch, call.stop_token(),
                        [&](ByteView bytes) { return sink.write(bytes); }));
    return std::move(sink).finish();
  }

  const std::shared_ptr<const PackService> service_;
  const std::shared_ptr<pack::PackInstaller> installer_;  // null without a cluster
  const std::shared_ptr<const pack::HttpsFetcher> fetcher_;
};

}  // namespace

void pack_download_methods(const Collaborators& node, edge::Routes& routes) {
  if (!node.packs) return;
  const auto downloads = std::make_shared<const PackDownloads>(node);
  routes.add(pb::PackService::kInstallPackFromUrl,
             [downloads](edge::Call& call, const pb::InstallPackFromUrlRequest& request) {
               return downloads->install(call, request);
             });
}

}  // namespace kelbrant::service
