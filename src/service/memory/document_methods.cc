// Whole documents. One that nobody can guess is stored once for all groups, and enriched once;
// whoever holds its bytes may read what was learned from it (possession_methods.cc).

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "authz/encoding/canonical_json.h"
#include "authz/encoding/content_id.h"
#include "authz/keys/did.h"
#include "authz/keys/kdoc_sealer.h"
#include "base/text/hex.h"
#include "graph/builtins/names.h"
#include "graph/episode.h"
#include "graph/queues/sessions.h"
#include "raft/config.h"
#include "service/call_report.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {
namespace {

using authz::Entropy;
using authz::MediaClass;
using storage::AclTag;

MediaClass media_class_of(pb::DocMediaClass number) {
  switch (number) {
    case pb::DocMediaClass::kJson:
      return MediaClass::kJson;
    case pb::DocMediaClass::kMessage:
      return MediaClass::kMessage;
    case pb::DocMediaClass::kBinary:
      return MediaClass::kBinary;
    case pb::DocMediaClass::kUnspecified:
    case pb::DocMediaClass::kText:
      break;
  }
  return MediaClass::kText;
}

// A document travels to the other nodes in one message, with room for all that goes along.
size_t max_document_bytes() { return raft::max_raft_message_bytes() / 2; }

// Of a document that are in memory until it is stored: as it came, in its canonical form, and in
// the batch.
constexpr uint64_t kCopies = 3;

struct Upload {
  pb::DocumentHeader header;
  Bytes bytes;
};

struct Document {
  pb::DocumentHeader header;
  size_t raw_size = 0;
  authz::DerivedContent content;
  uint64_t acl_id = 0;
  std::string did;
  bool is_shared = false;
  Bytes sealed_key;
};

class Documents {
 public:
  Documents(const Collaborators& node, std::shared_ptr<const authz::KDocSealer> sealer)
      : coordinator_(node.coordinator), sealer_(std::move(sealer)), debug_log_(node.debug_sink) {}

  edge::Result<pb::AddDocumentResponse> add(edge::Call& call,
                                            edge::Reader<pb::AddDocumentChunk>& chunks) {
    CallReport report(*debug_log_, DebugStage::kAddDocument);
    edge::Result<pb::AddDocumentResponse> reply = store(call, chunks);
    if (report && reply) {
      report->title = "document sealed";
      report->output_summary = "content_id " + to_hex(ByteView(reply->content_id).substr(0, 8));
      report->trace_id = storage::Uuid16::load(reply->content_id.data()).bytes;
    } else if (report) {
      report->title = "document ingest failed";
    }
    report.send(reply);
    return reply;
  }

 private:
  edge::Result<pb::AddDocumentResponse> store(edge::Call& call,
                                              edge::Reader<pb::AddDocumentChunk>& chunks) const {
    Document document = TRY(derive(TRY(receive(call, chunks))));
    pb::AddDocumentResponse reply{.content_id = document.content.content_id,
                                  .content_did = document.did};
    const auto engine =
        TRY(document.is_shared ? coordinator_->route_content(reply.content_id)
                               : coordinator_->route(document.header.group_id, Access::kWrite));
    const std::string group_id = document.header.group_id;
    TRY(commit(call, *engine, group_id,
               [&](exec::Batch& batch) { return build(batch, document); }));
    return reply;
  }

  edge::Result<> check_size(size_t size) const {
    if (size <= max_bytes_) return {};
    return fail(edge::resource_exhausted(
        fmt::format("AddDocument: document exceeds {} bytes", max_bytes_)));
  }

  edge::Result<Upload> receive(edge::Call& call, edge::Reader<pb::AddDocumentChunk>& chunks) const {
    std::optional<pb::DocumentHeader> header;
    Bytes bytes;
    while (auto frame = TRY(chunks.next())) {
      if (pb::DocumentHeader* const opening = frame->chunk.header()) {
        TRY(require(!header, "AddDocument: more than one header frame"));
        TRY(check_group(call, "AddDocument", opening->group_id));
        TRY(require_group_name("AddDocument", opening->group_id));
        header = std::move(*opening);
      } else if (const Bytes* const data = frame->chunk.data()) {
        TRY(require(header.has_value(),
                    "AddDocument: a data frame arrived before the header frame"));
        TRY(check_size(bytes.size() + data->size()));
        TRY(call.keep(kCopies * data->size()));
        bytes += *data;
      }
    }
    TRY(require(header.has_value(), "AddDocument: the stream carried no header"));
    return Upload{std::move(*header), std::move(bytes)};
  }

  edge::Result<Document> derive(Upload upload) const {
    Document document{.header = std::move(upload.header), .raw_size = upload.bytes.size()};
    const MediaClass media_class = media_class_of(document.header.media_class);
    document.content = authz::derive(media_class, upload.bytes);
    TRY(check_size(document.content.canonical.size()));
    document.acl_id = authz::content_acl_id(document.content.content_id);
    document.did = authz::KelbrantDid::of_content(document.acl_id).to_text();
    document.is_shared = authz::classify(document.content.canonical) == Entropy::kSufficient;
    // The ids never change, but what is learned has all digits of long integers.
    if (document.is_shared &&
        (media_class == MediaClass::kJson || media_class == MediaClass::kMessage)) {
      if (auto exact = authz::canonical_json(upload.bytes, true)) {
        document.content.canonical = *std::move(exact);
      }
    }
    auto sealed = sealer_->seal(document.content.k_doc);
    if (!sealed) {
      return fail(
          edge::unavailable("node key custody not ready: no sealing key has been minted yet"));
    }
    document.sealed_key = std::move(*sealed);
    return document;
  }

  // Nothing if the document is stored already.
  static edge::Result<> build(exec::Batch& batch, const Document& document) {
    const Bytes& content_id = document.content.content_id;
    const std::string key = to_hex(content_id);
    pb::NodeRecord node{
        .name = document.did,
        .attributes = {{"content_id", pb::PValue::string_value(key)},
                       {"k_doc_sealed", pb::PValue::string_value(to_hex(document.sealed_key))},
                       {"content_did", pb::PValue::string_value(document.did)}}};
    graph::Uuid16 uuid = authz::content_node_uuid(content_id);
    size_t size = document.content.canonical.size();
    if (document.is_shared) {
      // Whoever holds the document may read this, and must not learn who else has it, and since
      // when.
      node.acl_tag = AclTag{AclTag::Kind::kContent, document.acl_id}.to_bytes();
    } else {
      node.group_id = document.header.group_id;
      node.acl_tag = AclTag::group_for(node.group_id).to_bytes();
      node.created_at_us = batch.created_at_us;
      node.attributes.insert_or_assign("media_type",
                                       pb::PValue::string_value(document.header.media_type));
      size = document.raw_size;
      uuid = authz::private_content_node_uuid(content_id, node.group_id);
    }
    const auto stored = TRY(graph::get_node(batch.at, uuid));
    const bool is_known = stored && graph::Owner::of(node).owns(*stored);
    const graph::Uuid16 session =
        graph::session_uuid_from_id(document.did, graph::content_session_id(key));
    const uint64_t seq = TRY(graph::next_session_seq(batch.at, session));
    // A wipe of what was learned from a shared document takes its text, too, but leaves the node.
    if (is_known && (seq > 0 || !document.is_shared)) return {};
    node.uuid = uuid.to_bytes();
    node.labels = {batch.at.names().label_id(graph::labels::kDocument)};
    node.attributes.insert_or_assign("byte_len", pb::PValue::int_value(static_cast<int64_t>(size)));
    TRY(batch.put(std::move(node)));
    if (!document.is_shared) return {};

    // The episode is in the same batch, or a crash could leave a document that is never enriched.
    graph::CanonicalEpisode episode = graph::canonicalize_content(
        document.acl_id, key, document.content.canonical, seq, batch.created_at_us);
    batch.add(pb::Effect::append_session_message(std::move(episode.append)));
    batch.add(pb::Effect::put_enrichment(std::move(episode.enrichment)));
    return {};
  }

  const std::shared_ptr<Coordinator> coordinator_;
  const std::shared_ptr<const authz::KDocSealer> sealer_;
  const std::shared_ptr<DebugSink> debug_log_;
  const size_t max_bytes_ = max_document_bytes();
};

}  // namespace

void document_methods(const Collaborators& node, edge::Routes& routes) {
  auto sealer = node.document_sealer;
  if (!sealer) return;  // a node that cannot keep the documents' keys
  const auto documents = std::make_shared<Documents>(node, std::move(sealer));
  routes.add(pb::MemoryService::kAddDocument, std::bind_front(&Documents::add, documents),
             {.may_pause = false});
}

}  // namespace kelbrant::service
