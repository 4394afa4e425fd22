#include <atomic>
#include <thread>

#include "authz/encoding/content_id.h"
#include "base/debug_sink.h"
#include "base/testing/child_process.h"
#include "base/testing/scoped_env.h"
#include "base/text/hex.h"
#include "graph/adjacency.h"
#include "graph/episode.h"
#include "graph/records.h"
#include "graph/testing/session_turns.h"
#include "service/testing/documents.h"
#include "wire/pb/admin.h"

namespace kelbrant::service {
namespace {

using authz::MediaClass;
using testing::ElementsAre;
using testing::IsEmpty;

// What was stored of a document, if it was: of a group's own one, or else of the one for all.
struct Stored {
  Stored(const exec::Engine& engine, const pb::AddDocumentResponse& reply,
         std::string_view group = "") {
    rivize::Txn txn = engine.store().begin();
    node = must(graph::get_node(engine.at(txn), uuid(reply, group)));
    const auto session = graph::session_uuid_from_id(
        reply.content_did, graph::content_session_id(to_hex(reply.content_id)));
    for (auto& [seq, turn] : must(graph::scan_session(engine.store(), engine.shard(), session))) {
      episodes.push_back(std::move(turn.content));
    }
  }

  static graph::Uuid16 uuid(const pb::AddDocumentResponse& reply, std::string_view group) {
    return group.empty() ? authz::content_node_uuid(reply.content_id)
                         : authz::private_content_node_uuid(reply.content_id, group);
  }

  std::string attribute(const std::string& name) const {
    return *node->attributes.at(name).kind.string_value();
  }

  std::optional<pb::NodeRecord> node;
  std::vector<Bytes> episodes;
};

class DocumentMethods : public testing::Test {
 protected:
  Stored stored(const pb::AddDocumentResponse& reply, std::string_view group = "") const {
    return {node.engine(), reply, group};
  }

  const ScopedEnv limit{"KELBRANT_RAFT_MAX_MSG_MB", "1"};
  const TempDir dir;
  const TestNode node{dir.path(), {.document_sealer = test_sealer()}};
};

TEST_F(DocumentMethods, WhatNobodyCanGuessIsStoredOnceForAll) {
  const Bytes bytes = unguessable(1);
  const auto first = must(upload(node.channel(), "alpha", bytes));
  EXPECT_EQ(must(upload(node.channel(), "beta", bytes)), first);
  const auto content = authz::derive(MediaClass::kBinary, bytes);
  EXPECT_EQ(first.content_id, content.content_id);

  const Stored document = stored(first);
  EXPECT_EQ(document.node->name, first.content_did);
  EXPECT_EQ(document.node->group_id, "");
  EXPECT_EQ(document.node->acl_tag,
            '\1' + first.content_id.substr(0, 8));  // the tag of this content
  EXPECT_EQ(document.attribute("content_id"), to_hex(first.content_id));
  EXPECT_EQ(document.attribute("content_did"), first.content_did);
  EXPECT_EQ(document.node->attributes.at("byte_len"), pb::PValue::int_value(4096));
  EXPECT_EQ(test_sealer()->unseal(from_hex(document.attribute("k_doc_sealed")).value()),
            content.k_doc);
  EXPECT_THAT(document.episodes, ElementsAre(bytes));
  EXPECT_THAT(must(node.cypher("MATCH (d:Document) RETURN d.content_did")),
              ElementsAre("String(\"" + first.content_did + "\")"));
}

TEST_F(DocumentMethods, ASharedOneThatWasWipedIsLearnedAgain) {
  const Bytes bytes = unguessable(4);
  const auto document = must(upload(node.channel(), "alpha", bytes));
  must(node.call(pb::AdminService::kWipeNamespace,
                 {.group_id = document.content_did, .confirm = true}));
  EXPECT_THAT(stored(document).episodes, IsEmpty());
  EXPECT_EQ(must(upload(node.channel(), "beta", bytes)), document);
  EXPECT_THAT(stored(document).episodes, ElementsAre(bytes));
}

TEST_F(DocumentMethods, LongIntegersAreLearnedAsTheyAre) {
  const Bytes json = R"({"note":")" + to_hex(unguessable(5)) + R"(","order":9007199254740993})";
  const auto document = must(upload(
      node.channel(),
      {pb::AddDocumentChunk::header({.group_id = "g", .media_class = pb::DocMediaClass::kJson}),
       pb::AddDocumentChunk::data(json)}));
  EXPECT_EQ(document.content_id, authz::derive(MediaClass::kJson, json).content_id);
  EXPECT_THAT(stored(document).episodes, ElementsAre(json));
}

TEST_F(DocumentMethods, NobodyCanKeepASharedOneFromOthers) {
  const Bytes bytes = unguessable(3);
  const auto content = authz::derive(MediaClass::kBinary, bytes);
  must(node.call(pb::MemoryService::kUpsertTree,
                 {.group_id = "mallory",
                  .root_name = "in the way",
                  .root_uuid = authz::content_node_uuid(content.content_id).to_bytes()},
                 Caller::writer("mallory")));
  for (int i = 0; i < 2; ++i) {
    const Stored document = stored(must(upload(node.channel(), "alpha", bytes)));
    EXPECT_EQ(document.node->name, document.attribute("content_did"));
    EXPECT_THAT(document.episodes, ElementsAre(bytes));
  }
  EXPECT_THAT(must(node.cypher("MATCH (n) RETURN n.name", {}, Caller::reader("mallory"))),
              IsEmpty());
}

TEST_F(DocumentMethods, WhatCanBeGuessedStaysWithItsGroup) {
  const auto first = must(upload(node.channel(), "alpha", "yes"));
  EXPECT_EQ(must(upload(node.channel(), "beta", "yes")), first);
  for (const std::string group : {"alpha", "beta"}) {
    const Stored document = stored(first, group);
    EXPECT_EQ(document.node->group_id, group);
    EXPECT_EQ(document.node->acl_tag, storage::AclTag::group_for(group).to_bytes());
    EXPECT_THAT(document.episodes, IsEmpty());
  }
  EXPECT_EQ(stored(first).node, std::nullopt);
}

TEST_F(DocumentMethods, TurnsAreLinkedToWhereTheyComeFrom) {
  const auto told = [&](const std::string& group, const pb::AddDocumentResponse& document) {
    must(node.call(pb::MemoryService::kAddEpisode,
                   {.group_id = group, .content_ref = document.content_id}));
    const std::string_view owner = stored(document).node ? "" : std::string_view(group);
    rivize::Txn txn = node.engine().store().begin();
    const auto links = must(graph::expand_in(node.engine().at(txn), Stored::uuid(document, owner)));
    return must(graph::get_edge(node.engine().at(txn), links.at(0).edge))->acl_tag;
  };
  // Nobody else sees whose turns refer to a document.
  const auto own = must(upload(node.channel(), "alpha", "a secret"));
  EXPECT_EQ(told("alpha", own), graph::AclTag::group_for("alpha").to_bytes());
  const auto shared = must(upload(node.channel(), "alpha", unguessable(1)));
  EXPECT_EQ(told("beta", shared), graph::AclTag::group_for("beta").to_bytes());
}

TEST_F(DocumentMethods, TheClassSaysWhichBytesAreEqual) {
  const auto id = [&](int32_t media_class, const Bytes& bytes) {
    return must(upload(node.channel(), {pb::AddDocumentChunk::header(
                                            {.media_class = pb::DocMediaClass{media_class}}),
                                        {},
                                        pb::AddDocumentChunk::data(bytes)}))
        .content_id;
  };
  EXPECT_EQ(id(0, "a\r\n"), authz::derive(MediaClass::kText, "a").content_id);
  EXPECT_EQ(id(1, "a\r\n"), id(99, "a"));
  EXPECT_EQ(id(2, "[ 1 ]"), authz::derive(MediaClass::kJson, "[1]").content_id);
  EXPECT_EQ(id(3, "[ 1 ]"), authz::derive(MediaClass::kMessage, "[1]").content_id);
}

TEST_F(DocumentMethods, RefusesWhatIsNoDocument) {
  const auto header = pb::AddDocumentChunk::header({.group_id = "alpha"});
  const auto data = pb::AddDocumentChunk::data("x");
  const auto refusal = [&](std::vector<pb::AddDocumentChunk> chunks, const Caller& caller = {}) {
    return error_text(upload(node.channel(), chunks, caller));
  };
  EXPECT_EQ(refusal({header, data, header}),
            "INVALID_ARGUMENT: AddDocument: more than one header frame");
  EXPECT_EQ(refusal({data, header}),
            "INVALID_ARGUMENT: AddDocument: a data frame arrived before the header frame");
  EXPECT_EQ(refusal({{}}), "INVALID_ARGUMENT: AddDocument: the stream carried no header");
  EXPECT_EQ(refusal({header, data}, Caller::writer("beta")),
            "PERMISSION_DENIED: AddDocument: the caller's capability does not cover this group");
  EXPECT_EQ(refusal({header, data}, Caller::writer("alpha")), kNoError);
}

TEST_F(DocumentMethods, HaveALimit) {
  constexpr size_t kLimit = 512 << 10;
  const std::string refusal = "RESOURCE_EXHAUSTED: AddDocument: document exceeds 524288 bytes";
  const Bytes largest = unguessable(2, kLimit);
  EXPECT_THAT(stored(must(upload(node.channel(), "alpha", largest))).episodes,
              ElementsAre(largest));
  EXPECT_EQ(error_text(upload(node.channel(), "alpha", largest + 'x')), refusal);
  // Each of these bytes becomes three.
  EXPECT_EQ(
      error_text(upload(node.channel(), {pb::AddDocumentChunk::header({}),
                                         pb::AddDocumentChunk::data(Bytes(kLimit / 2, '\xff'))})),
      refusal);
  EXPECT_EQ(must(node.cypher("MATCH (d:Document) RETURN d.name")).size(), 1);
}

TEST(Documents, WaitForAKeyToSealWith) {
  struct NoKey final : authz::KDocSealer {
    std::optional<Bytes> seal(const authz::KDoc&) const override { return std::nullopt; }
    std::optional<authz::KDoc> unseal(ByteView) const override { return std::nullopt; }
  };
  const TempDir dir;
  const TestNode node(dir.path(), {.document_sealer = std::make_shared<const NoKey>()});
  EXPECT_EQ(error_text(upload(node.channel(), "alpha", "x")),
            "UNAVAILABLE: node key custody not ready: no sealing key has been minted yet");
}

// Serves a directory until it is killed.
CHILD_MAIN(serve_documents) {
  const TestNode node(args[0], {.document_sealer = test_sealer()});
  report_line(node.address());
  std::this_thread::sleep_for(std::chrono::hours(1));
}

// All callers upload the same documents.
TEST(Documents, AreEnrichedOnceWheneverTheNodeDies) {
  constexpr int kCallers = 4;
  constexpr int kLives = 4;
  const TempDir dir;
  uint64_t last = 0;
  for (int life = 0; life < kLives; ++life) {
    ChildProcess child = ChildProcess::call("serve_documents", {dir.path()});
    const auto address = child.read_line();
    ASSERT_TRUE(address);
    std::atomic<uint64_t> newest = last;
    {
      std::vector<std::jthread> callers;
      for (int caller = 0; caller < kCallers; ++caller) {
        callers.emplace_back([&] {
          const wire::Channel channel(*address);
          for (uint64_t seed = last; upload(channel, "alpha", unguessable(seed)); ++seed) {
            uint64_t before = newest;
            while (before < seed && !newest.compare_exchange_weak(before, seed)) {
            }
          }
        });
      }
      EXPECT_TRUE(eventually([&] { return newest > last + 20; }));
      child.kill();
    }
    last = newest;
  }

  const TestNode node(dir.path());
  for (uint64_t seed = 0; seed < last + 2; ++seed) {
    const auto content = authz::derive(MediaClass::kBinary, unguessable(seed));
    const Stored document(
        node.engine(), {content.content_id, graph::content_ingest_request(
                                                authz::content_acl_id(content.content_id), "", {})
                                                .group_id});
    EXPECT_TRUE(document.node || seed > last);
    EXPECT_EQ(document.episodes.size(), document.node ? 1 : 0) << seed;
  }
}

}  // namespace
}  // namespace kelbrant::service
