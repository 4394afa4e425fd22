#include "pack/install/materialize.h"

#include <fmt/format.h>

#include "base/testing/test.h"
#include "base/text/hex.h"
#include "graph/names.h"
#include "pack/format/identity.h"
#include "pack/format/testing/packs.h"
#include "pack/install/install_page.h"
#include "storage/testing/test_store.h"

namespace kelbrant::pack {
namespace {

using pb::PValue;
using testing::UnorderedElementsAre;

const Bytes kCid = Cid{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'c')}.to_bytes();

class MaterializeTest : public testing::Test {
 protected:
  const CitationIndex citations_{{{.local_id = id_of(9), .source_url = "u", .title = "t"}}};
  storage::SchemaRegistry names_;
  const Materializer materializer_{kCid, 7, citations_, names_};
};

TEST_F(MaterializeTest, ARecordSaysWhichPackItIsFromAndWhatItCites) {
  pb::PackEdge edge{.local_id = id_of(1),
                    .source_local_id = id_of(2),
                    .target_local_id = id_of(3),
                    .edge_type = "KNOWS",
                    .properties = {{"since", pb::PackValue::int_value(1999)}},
                    .valid_at_us = 5,
                    .citation_ids = {id_of(9)},
                    .original_actor = "ada",
                    .authored_tx_start_us = 6};
  names_.add({.etypes = {{"KNOWS", 9}}});
  const pb::Effect record = must(materializer_.materialize(edge));

  const std::string hex = to_hex(id_of(9));
  const PValue citation = PValue::map_value({{{"local_id", PValue::string_value(hex)},
                                              {"source_url", PValue::string_value("u")},
                                              {"title", PValue::string_value("t")},
                                              {"locator", PValue::string_value("")}}});
  EXPECT_EQ(
      *record.op.put_edge(),
      (pb::EdgeRecord{.edge_uuid = Bytes(as_view(installed_uuid(kCid, id_of(1)))),
                      .etype = 9,
                      .src = Bytes(as_view(installed_uuid(kCid, id_of(2)))),
                      .dst = Bytes(as_view(installed_uuid(kCid, id_of(3)))),
                      .group_id = installed_group_id(kCid),
                      .acl_tag = storage::AclTag{storage::AclTag::Kind::kPackScope, 7}.to_bytes(),
                      .t_valid_us = 5,
                      .attributes = {{"since", PValue::int_value(1999)},
                                     {"radizezur.pack_cid", PValue::string_value(to_hex(kCid))},
                                     {"radizezur.local_id", PValue::string_value(to_hex(id_of(1)))},
                                     {"radizezur.citation_ids",
                                      PValue::list_value({{PValue::string_value(hex)}})},
                                     {"radizezur.citations", PValue::list_value({{citation}})},
                                     {"origin_actor_id", PValue::string_value("ada")},
                                     {"authored_tx_start_us", PValue::timestamp_us(6)}}}));
}

TEST_F(MaterializeTest, APackCannotMakeItsOwnClaimsLookCheckedOrUseful) {
  pb::PackNode node{.local_id = id_of(1),
                    .properties = {{"radizezur.citation_ids", pb::PackValue::int_value(1)},
                                   {"radizezur.citations", pb::PackValue::int_value(1)},
                                   {"hebbian_weight", pb::PackValue::int_value(1)},
                                   {"salience", pb::PackValue::int_value(1)}}};
  const pb::Effect record = must(materializer_.materialize(node));
  EXPECT_EQ(record.op.put_node()->attributes.size(), 3);  // the CID, the id and the salience

  node.citation_ids = {id_of(9)};
  EXPECT_EQ(error_text(materializer_.materialize(node)), "malformed Radizezur");
  node = {.local_id = id_of(1), .citation_ids = {id_of(8)}};
  EXPECT_EQ(error_text(materializer_.materialize(node)), "pack dangling reference");
}

TEST_F(MaterializeTest, ABatchTakesAsManyRecordsAsItHasRoomFor) {
  const auto batch_of = [&](size_t text_size) {
    InstallPage page;
    for (uint64_t i = 0;; ++i) {
      pb::Effect record = must(materializer_.materialize(
          pb::PackNode{.local_id = id_of(i), .summary = std::string(text_size, 'x')}));
      if (!page.add(record)) break;
    }
    return page.build({.pack_cid = kCid, .installed_at_us = 5}, 3);
  };
  const pb::EffectsBatch small = batch_of(1);
  EXPECT_EQ(small.effects.size(), InstallPage::kMaxRecords);
  EXPECT_EQ(small.request_id, as_view(install_request_id(kCid, 3)));
  EXPECT_EQ(small.created_at_us, 5);

  const uint64_t size = wire::encoded_size(batch_of(100'000));
  EXPECT_LE(size, InstallPage::kMaxBytes + 100'000);
  EXPECT_GT(size, InstallPage::kMaxBytes - 101'000);
}

}  // namespace
}  // namespace kelbrant::pack
