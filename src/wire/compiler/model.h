// What the emitters need to know about a schema: which C++ name and type each thing gets, and which
// fields make up a struct. The descriptors are protoc's and outlive everything here.

#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <fmt/core.h>
#include <google/protobuf/descriptor.h>

namespace kelbrant::wire::compiler {

using google::protobuf::Descriptor;
using google::protobuf::EnumDescriptor;
using google::protobuf::EnumValueDescriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::FileDescriptor;
using google::protobuf::OneofDescriptor;

// Generated text, a line at a time.
class Output {
 public:
  template <typename... Args>
  void line(fmt::format_string<Args...> format, Args&&... args) {
    const std::string text = fmt::format(format, std::forward<Args>(args)...);
    if (!text.empty()) text_.append(2 * depth_, ' ').append(text);
    text_ += '\n';
  }
  template <typename... Args>
  void open(fmt::format_string<Args...> format, Args&&... args) {
    line(format, std::forward<Args>(args)...);
    ++depth_;
  }
  void close(std::string_view text = "}") {
    --depth_;
    line("{}", text);
  }

  const std::string& text() const { return text_; }

 private:
  std::string text_;
  size_t depth_ = 0;
};

// Where the code for one schema package goes.
struct Home {
  std::string cpp_namespace;  // "kelbrant::pb"
  std::string directory;      // "wire/pb"
};
using Homes = std::map<std::string, Home>;

// A member of a struct: one field, or a oneof with its arms.
struct Member {
  const OneofDescriptor* oneof = nullptr;
  std::vector<const FieldDescriptor*> fields;
};

// A struct to generate: a whole message, or a projection of some of its fields.
struct Record {
  const Descriptor* message;
  std::string name;  // "Vector"
  std::string path;  // within its namespace: "EmbedResponse::Vector"
  bool projection = false;
  std::vector<Member> members;  // in schema order
};

Record whole_record(const Descriptor& message);

// The messages declared directly inside a file or message, each after those it holds by value.
// Nothing if two hold each other, which only a oneof can express.
std::optional<std::vector<const Descriptor*>> messages_in(const FileDescriptor& file);
std::optional<std::vector<const Descriptor*>> messages_in(const Descriptor& message);

// Everything declared in a file, at any depth; the entries of maps are not messages of their own.
std::vector<const Descriptor*> all_messages(const FileDescriptor& file);
std::vector<const EnumDescriptor*> all_enums(const FileDescriptor& file);

// What the file uses that cannot be generated; nothing if all is well.
std::optional<std::string> find_unsupported(const FileDescriptor& file);

bool is_message(const FieldDescriptor& field);
bool is_string(const FieldDescriptor& field);  // text or bytes
bool is_secret(const FieldDescriptor& field);
bool contains_map(const Descriptor& message);  // at any depth

std::vector<std::string> split(std::string_view text, char separator);  // drops empty pieces
std::string camel_case(std::string_view words);   // "put_node" and "PUT_NODE" give "PutNode"
std::string identifier(const std::string& name);  // "namespace" gives "namespace_"
std::string debug_name(const EnumValueDescriptor& value);
std::string stem_of(const FileDescriptor& file);  // "kelbrant/v1/records.proto" gives "records"

// The lines of the comment above a declaration.
template <typename Declaration>
std::vector<std::string> comment_of(const Declaration& declaration) {
  google::protobuf::SourceLocation location;
  declaration.GetSourceLocation(&location);
  return split(location.leading_comments, '\n');
}

// "EmbedResponse::Vector"
template <typename Type>
std::string path_of(const Type& type) {
  const Descriptor* outer = type.containing_type();
  return outer ? path_of(*outer) + "::" + type.name() : type.name();
}

// Names as they are written in the code generated for one package.
class Scope {
 public:
  Scope(const Homes& homes, const std::string& package) : homes_(homes), home_(homes.at(package)) {}

  const Home& home() const { return home_; }
  std::string header_of(const FileDescriptor& file) const;

  // Always qualified, so that no nested name can hide it.
  template <typename Type>
  std::string name_of(const Type& type) const {
    return qualifier(*type.file()) + path_of(type);
  }

  std::string value_type(const FieldDescriptor& field) const;  // of one value of the field
  std::string member_type(const FieldDescriptor& field, bool projection) const;

 private:
  std::string qualifier(const FileDescriptor& file) const;

  const Homes& homes_;
  const Home& home_;
};

}  // namespace kelbrant::wire::compiler
