#include "meta/testing/test_meta_group.h"
#include "pack/fetch/testing/internet.h"
#include "pack/format/testing/packs.h"
#include "pack/install/installer.h"
#include "pack/install/testing/attest.h"
#include "service/packs/pack_service.h"
#include "service/testing/test_node.h"

namespace kelbrant::service {
namespace {

constexpr uint8_t kAuthor = 1;

class PackDownloadTest : public testing::Test {
 protected:
  static Bytes file(bool is_signed) {
    pb::PackManifest manifest = pack::plain_manifest();
    manifest.core->author_dids = {authz::did_of(kAuthor).to_text()};
    const pack::Sample sample{.nodes = {{.local_id = pack::id_of(1), .labels = {"Entity"}}}};
    const pack::CanonicalPack pack = must(sample.pack(std::move(manifest)));
    std::vector<pb::PackAttestation> attestations;
    if (is_signed) attestations.push_back(attest(pack, kAuthor));
    return must(pack::write_to_bytes(pack, attestations));
  }

  wire::CallResult<pb::InstalledPack> install(std::string url, uint64_t max_bytes = 0,
                                              std::string operation = "op") {
    return node_.call(pb::PackService::kInstallPackFromUrl,
                      {.url = std::move(url),
                       .max_bytes = max_bytes,
                       .operation_id = std::move(operation),
                       .recipient_group_id = "home"},
                      Caller::reader("home"));
  }

  size_t staged_files() const {
    const auto names = FileSystem::real().list(staging_->dir());
    return names ? names->size() : 0;
  }

  Collaborators collaborators() {
    PackServiceConfig config;
    config.trust.default_policy->allow_unsigned = true;
    const auto shard =
        std::make_shared<const cluster::Coordinator>(must(exec::Engine::open(dir_ / "shard")));
    return {
        .packs = std::make_shared<const PackService>(staging_, nullptr, config),
        .pack_fetcher = std::make_shared<const pack::HttpsFetcher>(internet_, internet_),
        .pack_installer = std::make_shared<pack::PackInstaller>(
            shard, pack::PackCatalog(group_.handle()), staging_, pack::PackInstaller::Options{})};
  }

  const TempDir dir_;
  meta::TestMetaGroup group_;
  const std::shared_ptr<pack::Internet> internet_ = std::make_shared<pack::Internet>();
  const std::shared_ptr<const pack::StagingStore> staging_ =
      std::make_shared<const pack::StagingStore>(dir_ / "staging");
  const TestNode node_{dir_ / "node", collaborators()};
};

TEST_F(PackDownloadTest, InstallsWhatASignerVouchesFor) {
  internet_->hosts["moved"].response = {.status = 301, .location = "https://packs/p"};
  internet_->hosts["packs"].body = {file(false)};
  EXPECT_EQ(error_text(install("https://moved/")),
            "FAILED_PRECONDITION: publication attestation missing");
  internet_->hosts["packs"].body = {file(true)};
  EXPECT_EQ(error_text(install("https://moved/", 100)),
            "RESOURCE_EXHAUSTED: pack resource limit exceeded");
  EXPECT_EQ(error_text(install("https://moved/", 0, "")), "INVALID_ARGUMENT: malformed Radizezur");
  EXPECT_EQ(error_text(install("https://elsewhere/")), "PERMISSION_DENIED: pack fetch denied");
  EXPECT_EQ(staged_files(), 0);

  const pb::InstalledPack pack = must(install("https://moved/"));
  EXPECT_EQ(pack.state, pb::PackState::kReady);
  EXPECT_EQ(pack.source_url, "https://moved/");
  EXPECT_EQ(staged_files(), 0);
}

}  // namespace
}  // namespace kelbrant::service
