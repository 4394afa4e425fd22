#include "edge/reflection.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/text/text.h"
#include "edge/pb/reflection.h"
#include "wire/descriptor_set.h"

namespace kelbrant::edge {
namespace {

using reflection::Reply;
using reflection::Request;

constexpr size_t kMaxQuestionBytes = 64 << 10;

// Per port. Each conversation holds a thread, and up to a megabyte of unread answers.
constexpr int kMaxConversations = 64;

std::string qualified(const std::string& scope, const std::string& name) {
  return scope.empty() ? name : scope + '.' + name;
}

Reply refusal(StatusCode code, std::string text) {
  Reply reply;
  reply.answer.set_refusal({.code = std::to_underlying(code), .text = std::move(text)});
  return reply;
}

Reply unknown(std::string_view what, std::string_view name) {
  return refusal(StatusCode::kNotFound, fmt::format("{} {} not found", what, quoted_text(name)));
}

class Schema {
 public:
  wire::Result<> add_file(Bytes descriptor) {
    auto outline = TRY(wire::decode<reflection::FileOutline>(descriptor));
    File& file = files_[outline.name] = {std::move(descriptor), std::move(outline.imports)};
    for (const auto& message : outline.messages) add_message(file, outline.package, message);
    for (const auto& values : outline.enums) add_enum(file, outline.package, values);
    for (const auto& service : outline.services) {
      const std::string name = qualified(outline.package, service.name);
      services_.services.push_back({name});
      add_names(file, name, service.members);
    }
    return {};
  }

  Reply answer(const Request::Question& question) const {
    Reply reply;
    if (question.list_services() != nullptr) {
      reply.answer.set_services(services_);
    } else if (const std::string* name = question.file_by_filename()) {
      if (!files_.contains(*name)) return unknown("file", *name);
      reply.answer.set_files(with_imports(files_.at(*name)));
    } else if (const std::string* symbol = question.file_containing_symbol()) {
      if (!symbols_.contains(*symbol)) return unknown("symbol", *symbol);
      reply.answer.set_files(with_imports(*symbols_.at(*symbol)));
    } else if (const std::string* type = question.all_extension_numbers_of_type()) {
      if (!symbols_.contains(*type)) return unknown("type", *type);
      reply.answer.set_extension_numbers({.base_type_name = *type});
    } else if (const auto* extension = question.file_containing_extension()) {
      return unknown("extension of", extension->containing_type);
    } else {
      return refusal(StatusCode::kInvalidArgument, "the request asks nothing");
    }
    return reply;
  }

 private:
  struct File {
    Bytes descriptor;
    std::vector<std::string> imports;
  };

  void add_names(const File& file, const std::string& scope,
                 const std::vector<reflection::Named>& members) {
    symbols_[scope] = &file;
    for (const auto& member : members) symbols_[qualified(scope, member.name)] = &file;
  }

  // Tools ask for a value both inside its enumeration and beside it.
  void add_enum(const File& file, const std::string& scope, const reflection::ListOutline& values) {
    add_names(file, qualified(scope, values.name), values.members);
    for (const auto& value : values.members) symbols_[qualified(scope, value.name)] = &file;
  }

  void add_message(const File& file, const std::string& scope,
                   const reflection::MessageOutline& message) {
    const std::string name = qualified(scope, message.name);
    add_names(file, name, message.fields);
    add_names(file, name, message.oneofs);
    for (const auto& nested : message.messages) add_message(file, name, nested);
    for (const auto& values : message.enums) add_enum(file, name, values);
  }

  // The file first, then all that it imports, directly or not.
  reflection::Files with_imports(const File& first) const {
    reflection::Files answer;
    std::vector<const File*> found = {&first};
    for (size_t i = 0; i < found.size(); ++i) {
      answer.files.push_back(found[i]->descriptor);
      for (const std::string& name : found[i]->imports) {
        const auto file = files_.find(name);
        if (file != files_.end() && std::ranges::count(found, &file->second) == 0) {
          found.push_back(&file->second);
        }
      }
    }
    return answer;
  }

  std::map<std::string, File> files_;
  std::map<std::string, const File*> symbols_;
  reflection::Services services_;
};

Result<> converse(const Schema& schema, RawCall& call) {
  Reader<Request> requests(call);
  while (std::optional<Request> request = TRY(requests.next())) {
    Reply reply = schema.answer(request->question);
    reply.valid_host = request->host;
    reply.original_request = std::move(request);
    TRY(call.write(wire::encode(reply)));
  }
  return {};
}

}  // namespace

void add_reflection(Routes& routes) {
  INVARIANT(add_reflection(routes, wire::descriptor_set()),
            "the compiled proto descriptor set is always a valid reflection registration");
}

wire::Result<> add_reflection(Routes& routes, ByteView descriptor_set) {
  const auto schema = std::make_shared<Schema>();
  reflection::Files set = TRY(wire::decode<reflection::Files>(descriptor_set));
  for (Bytes& descriptor : set.files) TRY(schema->add_file(std::move(descriptor)));
  const auto open = std::make_shared<std::atomic<int>>(0);
  for (const char* version : {"v1", "v1alpha"}) {
    routes.add_raw(
        fmt::format("/grpc.reflection.{}.ServerReflection/ServerReflectionInfo", version),
        CallKind::kBothStream,
        {.traffic = Traffic::kStrangers, .max_request_bytes = kMaxQuestionBytes},
        [schema, open](RawCall& call) -> Result<> {
          Result<> outcome = ++*open <= kMaxConversations
                                 ? converse(*schema, call)
                                 : fail(resource_exhausted("Too many open reflection streams."));
          --*open;
          return outcome;
        });
  }
  return {};
}

}  // namespace kelbrant::edge
