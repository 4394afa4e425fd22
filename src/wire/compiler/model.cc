#include "wire/compiler/model.h"

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <set>

namespace kelbrant::wire::compiler {
namespace {

using Messages = std::vector<const Descriptor*>;

Messages declared_in(const FileDescriptor& file) {
  Messages messages;
  for (int i = 0; i < file.message_type_count(); ++i) messages.push_back(file.message_type(i));
  return messages;
}

Messages declared_in(const Descriptor& outer) {
  Messages messages;
  for (int i = 0; i < outer.nested_type_count(); ++i) {
    if (!outer.nested_type(i)->map_key()) messages.push_back(outer.nested_type(i));
  }
  return messages;
}

void add_with_nested(const Descriptor& message, Messages& all) {
  all.push_back(&message);
  for (const Descriptor* nested : declared_in(message)) add_with_nested(*nested, all);
}

// The messages that must be complete before this one can be defined.
void add_needs(const Descriptor& message, std::set<const Descriptor*>& needs) {
  for (int i = 0; i < message.field_count(); ++i) {
    const FieldDescriptor& field = *message.field(i);
    const Descriptor* need = field.message_type();
    if (field.enum_type()) need = field.enum_type()->containing_type();
    if (need && field.real_containing_oneof() && is_message(field)) need = need->containing_type();
    for (; need; need = need->containing_type()) needs.insert(need);
  }
  for (int i = 0; i < message.nested_type_count(); ++i) add_needs(*message.nested_type(i), needs);
}

std::optional<Messages> in_definition_order(Messages waiting) {
  Messages ordered;
  while (!waiting.empty()) {
    const auto next = std::ranges::find_if(waiting, [&](const Descriptor* message) {
      std::set<const Descriptor*> needs;
      add_needs(*message, needs);
      return std::ranges::none_of(waiting, [&](const Descriptor* other) {
        return other != message && needs.contains(other);
      });
    });
    if (next == waiting.end()) return std::nullopt;
    ordered.push_back(*next);
    waiting.erase(next);
  }
  return ordered;
}

bool contains_map(const Descriptor& message, std::set<const Descriptor*>& seen) {
  if (!seen.insert(&message).second) return false;
  for (int i = 0; i < message.field_count(); ++i) {
    const FieldDescriptor& field = *message.field(i);
    if (field.is_map() || (is_message(field) && contains_map(*field.message_type(), seen))) {
      return true;
    }
  }
  return false;
}

// Empty for messages, enumerations and the types that have no codec.
std::string_view builtin_type(const FieldDescriptor& field) {
  static const std::map<FieldDescriptor::Type, std::string_view> kTypes = {
      {FieldDescriptor::TYPE_BOOL, "bool"},       {FieldDescriptor::TYPE_INT32, "int32_t"},
      {FieldDescriptor::TYPE_UINT32, "uint32_t"}, {FieldDescriptor::TYPE_INT64, "int64_t"},
      {FieldDescriptor::TYPE_UINT64, "uint64_t"}, {FieldDescriptor::TYPE_FLOAT, "float"},
      {FieldDescriptor::TYPE_DOUBLE, "double"},   {FieldDescriptor::TYPE_STRING, "std::string"},
      {FieldDescriptor::TYPE_BYTES, "Bytes"}};
  const auto found = kTypes.find(field.type());
  return found == kTypes.end() ? "" : found->second;
}

std::optional<std::string> find_unsupported(const FieldDescriptor& field) {
  const FieldDescriptor& value = field.is_map() ? *field.message_type()->map_value() : field;
  const FieldDescriptor& key = field.is_map() ? *field.message_type()->map_key() : field;
  for (const FieldDescriptor* part : {&key, &value}) {
    if (builtin_type(*part).empty() && !is_message(*part) && !part->enum_type()) {
      return fmt::format("the type {} has no codec", part->type_name());
    }
  }
  if (field.is_packable() && !field.is_packed()) return "lists of numbers are always packed";
  if (is_secret(field) && !is_string(value)) return "only text and bytes can be secret";
  return std::nullopt;
}

}  // namespace

Record whole_record(const Descriptor& message) {
  Record record{.message = &message, .name = message.name(), .path = path_of(message)};
  for (int i = 0; i < message.field_count(); ++i) {
    const FieldDescriptor* field = message.field(i);
    const OneofDescriptor* oneof = field->real_containing_oneof();
    if (!oneof || field == oneof->field(0)) record.members.push_back({.oneof = oneof});
    record.members.back().fields.push_back(field);
  }
  return record;
}

std::optional<Messages> messages_in(const FileDescriptor& file) {
  return in_definition_order(declared_in(file));
}

std::optional<Messages> messages_in(const Descriptor& message) {
  return in_definition_order(declared_in(message));
}

Messages all_messages(const FileDescriptor& file) {
  Messages all;
  for (const Descriptor* message : declared_in(file)) add_with_nested(*message, all);
  return all;
}

std::vector<const EnumDescriptor*> all_enums(const FileDescriptor& file) {
  std::vector<const EnumDescriptor*> all;
  for (int i = 0; i < file.enum_type_count(); ++i) all.push_back(file.enum_type(i));
  for (const Descriptor* message : all_messages(file)) {
    for (int i = 0; i < message->enum_type_count(); ++i) all.push_back(message->enum_type(i));
  }
  return all;
}

std::optional<std::string> find_unsupported(const FileDescriptor& file) {
  constexpr std::string_view kCycle = "messages may contain each other only through a oneof";
  if (file.syntax() != FileDescriptor::SYNTAX_PROTO3) return "only proto3 is supported";
  if (!messages_in(file)) return std::string(kCycle);
  for (const Descriptor* message : all_messages(file)) {
    if (!messages_in(*message)) return fmt::format("{}: {}", message->full_name(), kCycle);
    for (int i = 0; i < message->field_count(); ++i) {
      if (const auto reason = find_unsupported(*message->field(i))) {
        return fmt::format("{}: {}", message->field(i)->full_name(), *reason);
      }
    }
  }
  for (int i = 0; i < file.service_count(); ++i) {
    for (int j = 0; j < file.service(i)->method_count(); ++j) {
      const auto& method = *file.service(i)->method(j);
      if (method.client_streaming() && method.server_streaming()) {
        return method.full_name() + ": only one side may stream";
      }
    }
  }
  return std::nullopt;
}

bool is_message(const FieldDescriptor& field) {
  return field.type() == FieldDescriptor::TYPE_MESSAGE;
}

bool is_string(const FieldDescriptor& field) {
  return field.cpp_type() == FieldDescriptor::CPPTYPE_STRING;
}

bool is_secret(const FieldDescriptor& field) {
  return std::ranges::any_of(comment_of(field), [](std::string_view line) {
    return line.substr(std::min(line.find_first_not_of(' '), line.size())).starts_with("Secret:");
  });
}

bool contains_map(const Descriptor& message) {
  std::set<const Descriptor*> seen;
  return contains_map(message, seen);
}

std::vector<std::string> split(std::string_view text, char separator) {
  std::vector<std::string> pieces;
  while (!text.empty()) {
    const std::string_view piece = text.substr(0, text.find(separator));
    if (!piece.empty()) pieces.emplace_back(piece);
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
  }
  return pieces;
}

std::string camel_case(std::string_view words) {
  std::string joined;
  for (std::string word : split(words, '_')) {
    for (char& letter : word) letter = static_cast<char>(std::tolower(letter));
    word[0] = static_cast<char>(std::toupper(word[0]));
    joined += word;
  }
  return joined;
}

std::string identifier(const std::string& name) {
  static const std::vector<std::string> kKeywords = split(
      "and auto bool break case catch char class concept const continue default delete do double "
      "else enum explicit export extern false float for friend goto if inline int long mutable "
      "namespace new not operator or private protected public register requires return short "
      "signed static struct switch template this throw true try union unsigned using virtual void "
      "volatile while xor",
      ' ');
  return std::ranges::count(kKeywords, name) ? name + "_" : name;
}

std::string debug_name(const EnumValueDescriptor& value) {
  const std::string name = camel_case(value.name());
  const std::string& prefix = value.type()->name();
  const bool prefixed = name.starts_with(prefix) && std::isupper(name[prefix.size()]);
  return prefixed ? name.substr(prefix.size()) : name;
}

std::string stem_of(const FileDescriptor& file) {
  return std::filesystem::path(file.name()).stem();
}

std::string Scope::header_of(const FileDescriptor& file) const {
  return fmt::format("{}/{}.h", homes_.at(file.package()).directory, stem_of(file));
}

std::string Scope::value_type(const FieldDescriptor& field) const {
  if (is_message(field)) return name_of(*field.message_type());
  if (field.enum_type()) return name_of(*field.enum_type());
  return std::string(builtin_type(field));
}

std::string Scope::member_type(const FieldDescriptor& field, bool projection) const {
  if (field.is_map()) {
    return fmt::format("wire::Map<{}, {}>", value_type(*field.message_type()->map_key()),
                       value_type(*field.message_type()->map_value()));
  }
  const std::string type = projection && is_string(field) ? "std::string_view" : value_type(field);
  if (field.is_repeated()) return fmt::format("std::vector<{}>", type);
  return field.has_presence() ? fmt::format("std::optional<{}>", type) : type;
}

std::string Scope::qualifier(const FileDescriptor& file) const {
  const Home& home = homes_.at(file.package());
  return (&home == &home_ ? split(home.cpp_namespace, ':').back() : "::" + home.cpp_namespace) +
         "::";
}

}  // namespace kelbrant::wire::compiler
