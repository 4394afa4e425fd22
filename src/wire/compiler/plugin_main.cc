// The schema compiler, a plugin of protoc. cmake/schema.cmake runs it, with these options:
//
//   home=PACKAGE=NAMESPACE=DIRECTORY  where the code of a package goes; also for imported ones
//   projections=FILE                  generate projections.h and .cc from the lines of FILE
//   published                         generate descriptor_set.cc and all_messages.h
//
// The last two go to the home of the first file.

#include <algorithm>
#include <expected>
#include <fstream>
#include <memory>

#include <google/protobuf/compiler/code_generator.h>
#include <google/protobuf/compiler/plugin.h>
#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream.h>

#include "wire/compiler/emit.h"

namespace kelbrant::wire::compiler {
namespace {

using google::protobuf::compiler::GeneratorContext;
using Files = std::vector<const FileDescriptor*>;

template <typename T = void>
using Result = std::expected<T, std::string>;

struct Options {
  Homes homes;
  std::string projections;
  bool published = false;
};

Result<Options> parse_options(const std::string& parameter) {
  Options options;
  for (const std::string& option : split(parameter, ',')) {
    const std::vector<std::string> words = split(option, '=');
    if (words.size() == 4 && words[0] == "home") {
      options.homes[words[1]] = {words[2], words[3]};
    } else if (words.size() >= 2 && words[0] == "projections") {
      options.projections = option.substr(words[0].size() + 1);
    } else if (option == "published") {
      options.published = true;
    } else {
      return std::unexpected("unknown option " + option);
    }
  }
  return options;
}

// "Name = Message field field ..."
Result<Record> parse_projection(const std::string& line, const FileDescriptor& file) {
  const std::vector<std::string> words = split(line, ' ');
  if (words.size() < 4 || words[1] != "=") return std::unexpected("not a projection: " + line);
  const Descriptor* message = file.pool()->FindMessageTypeByName(file.package() + "." + words[2]);
  if (!message) return std::unexpected("no such message: " + words[2]);
  Record record{.message = message, .name = words[0], .path = words[0], .projection = true};
  for (const std::string& name : std::span(words).subspan(3)) {
    const FieldDescriptor* field = message->FindFieldByName(name);
    if (!field || field->real_containing_oneof()) {
      return std::unexpected(fmt::format("{} has no field {} outside a oneof", words[2], name));
    }
    record.members.push_back({.fields = {field}});
  }
  return record;
}

Result<std::vector<Record>> read_projections(const std::string& path, const FileDescriptor& file) {
  std::ifstream in(path);
  if (!in) return std::unexpected("cannot read " + path);
  std::vector<Record> projections;
  for (std::string line; std::getline(in, line);) {
    if (line.empty() || line.starts_with('#')) continue;
    auto record = parse_projection(line, file);
    if (!record) return std::unexpected(path + ": " + record.error());
    projections.push_back(*std::move(record));
  }
  return projections;
}

Result<> check_file(const FileDescriptor& file, const Homes& homes) {
  if (const auto reason = find_unsupported(file)) {
    return std::unexpected(file.name() + ": " + *reason);
  }
  if (!homes.contains(file.package())) return std::unexpected("no home for " + file.package());
  for (int i = 0; i < file.dependency_count(); ++i) {
    if (auto checked = check_file(*file.dependency(i), homes); !checked) return checked;
  }
  return {};
}

Result<> generate(const Files& files, const Options& options, GeneratorContext& context) {
  const auto write = [&](const Scope& scope, const std::string& name, const std::string& text) {
    const std::unique_ptr<google::protobuf::io::ZeroCopyOutputStream> stream(
        context.Open(scope.home().directory + "/" + name));
    google::protobuf::io::CodedOutputStream(stream.get()).WriteString(text);
  };
  for (const FileDescriptor* file : files) {
    if (auto checked = check_file(*file, options.homes); !checked) return checked;
    const Scope scope(options.homes, file->package());
    write(scope, stem_of(*file) + ".h", emit_header(scope, *file));
    write(scope, stem_of(*file) + ".cc", emit_source(scope, *file));
  }
  const Scope scope(options.homes, files[0]->package());
  if (!options.projections.empty()) {
    const auto projections = read_projections(options.projections, *files[0]);
    if (!projections) return std::unexpected(projections.error());
    write(scope, "projections.h", emit_projections_header(scope, *projections));
    write(scope, "projections.cc", emit_projections_source(scope, *projections));
  }
  if (options.published) {
    write(scope, "descriptor_set.cc", emit_descriptor_set(files));
    write(scope, "all_messages.h", emit_all_messages(scope, files));
  }
  return {};
}

class Generator final : public google::protobuf::compiler::CodeGenerator {
 public:
  uint64_t GetSupportedFeatures() const override { return FEATURE_PROTO3_OPTIONAL; }

  bool GenerateAll(const Files& files, const std::string& parameter, GeneratorContext* context,
                   std::string* error) const override {
    const auto options = parse_options(parameter);
    const auto done =
        options ? generate(files, *options, *context) : std::unexpected(options.error());
    if (!done) *error = done.error();
    return done.has_value();
  }

  bool Generate(const FileDescriptor* file, const std::string& parameter, GeneratorContext* context,
                std::string* error) const override {
    return GenerateAll({file}, parameter, context, error);
  }
};

}  // namespace
}  // namespace kelbrant::wire::compiler

int main(int argc, char** argv) {
  const kelbrant::wire::compiler::Generator generator;
  return google::protobuf::compiler::PluginMain(argc, argv, &generator);
}
