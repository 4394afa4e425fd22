#include <set>

#include "wire/compiler/emit.h"

namespace kelbrant::wire::compiler {
namespace {

class HeaderWriter {
 public:
  HeaderWriter(const Scope& scope, const std::set<std::string>& imports) : scope_(scope) {
    out_.line("{}\n\n#pragma once\n", kGeneratedNotice);
    for (const char* header : {"cstdint", "optional", "string", "vector"}) {
      out_.line("#include <{}>", header);
    }
    out_.line("");
    for (const char* header : {"codec", "map", "method", "oneof"}) {
      out_.line("#include \"wire/{}.h\"", header);
    }
    for (const std::string& header : imports) out_.line("#include \"{}\"", header);
    out_.line("\nnamespace {} {{\n\nusing wire::operator<<;\n", scope.home().cpp_namespace);
  }

  std::string finish() {
    out_.line("}}  // namespace {}", scope_.home().cpp_namespace);
    return out_.text();
  }

  // The enumerations and messages directly inside a file or a message.
  template <typename Parent>
  void declarations(const Parent& parent) {
    const std::vector<const Descriptor*> messages = *messages_in(parent);
    for (const Descriptor* message : messages) out_.line("struct {};", message->name());
    if (!messages.empty()) out_.line("");
    for (int i = 0; i < parent.enum_type_count(); ++i) enumeration(*parent.enum_type(i));
    for (const Descriptor* message : messages) structure(whole_record(*message));
  }

  void enum_values(const EnumDescriptor& type) {
    out_.line("std::span<const wire::EnumValue> enum_values({});\n", path_of(type));
  }

  void structure(const Record& record) {
    if (!record.projection) comment(*record.message);
    out_.open("struct {} {{", record.name);
    if (record.projection) {
      out_.line("using ProjectionOf = {};\n", scope_.name_of(*record.message));
    } else {
      declarations(*record.message);
    }
    for (const Member& member : record.members) {
      member.oneof ? oneof(record, member) : field(record, *member.fields[0]);
    }
    if (!record.members.empty()) out_.line("");
    out_.line("bool operator==(const {}&) const;", record.name);
    out_.line("static const wire::MessageType kType;");
    out_.close("};\n");
  }

  void service(const google::protobuf::ServiceDescriptor& service) {
    comment(service);
    out_.open("struct {} {{", service.name());
    out_.line("static constexpr std::string_view kName = \"{}\";", service.full_name());
    for (int i = 0; i < service.method_count(); ++i) {
      const auto& method = *service.method(i);
      const char* streaming = method.client_streaming()   ? "kClient"
                              : method.server_streaming() ? "kServer"
                                                          : "kNone";
      comment(method);
      out_.line("static constexpr wire::Method<{}, {}, wire::Streaming::{}>",
                scope_.name_of(*method.input_type()), scope_.name_of(*method.output_type()),
                streaming);
      out_.line("    k{0}{{\"/{1}/{0}\"}};", method.name(), service.full_name());
    }
    out_.close("};\n");
  }

 private:
  template <typename Declaration>
  void comment(const Declaration& declaration) {
    for (const std::string& line : comment_of(declaration)) {
      // A backslash at the end would make the next line a part of the comment.
      out_.line("//{}{}", line, line.ends_with('\\') ? "." : "");
    }
  }

  void enumeration(const EnumDescriptor& type) {
    comment(type);
    out_.open("enum class {} : int32_t {{", type.name());
    for (int i = 0; i < type.value_count(); ++i) {
      comment(*type.value(i));
      out_.line("k{} = {},", debug_name(*type.value(i)), type.value(i)->number());
    }
    out_.close("};\n");
  }

  void field(const Record& record, const FieldDescriptor& field) {
    const bool scalar = !field.is_repeated() && !field.has_presence() && !is_string(field);
    comment(field);
    out_.line("{} {}{};", scope_.member_type(field, record.projection), identifier(field.name()),
              scalar ? "{}" : "");
  }

  void oneof(const Record& record, const Member& member) {
    const std::string type = camel_case(member.oneof->name());
    out_.open("struct {} : wire::Oneof {{", type);
    out_.open("enum Arm : uint32_t {{");
    out_.line("kNone = 0,");
    for (const FieldDescriptor* arm : member.fields) {
      out_.line("k{} = {},", camel_case(arm->name()), arm->number());
    }
    out_.close("};");
    out_.line("Arm arm() const {{ return Arm{{held_number()}}; }}");
    for (const FieldDescriptor* arm : member.fields) accessors(*arm);
    out_.close("};\n");

    comment(*member.oneof);
    out_.line("{} {};\n", type, identifier(member.oneof->name()));
    for (const FieldDescriptor* arm : member.fields) {
      out_.line("static {} {}({} value);", record.name, identifier(arm->name()),
                scope_.value_type(*arm));
    }
  }

  void accessors(const FieldDescriptor& arm) {
    const std::string type = scope_.value_type(arm);
    const std::string storage =
        is_string(arm) ? "string"
                       : fmt::format("{}<{}>", is_message(arm) ? "message" : "scalar", type);
    const std::string operand = fmt::format("{}(k{})", storage, camel_case(arm.name()));
    out_.line("");
    comment(arm);
    out_.line("const {}* {}() const {{ return held_{}; }}", type, identifier(arm.name()), operand);
    out_.line("{}* {}() {{ return held_{}; }}", type, identifier(arm.name()), operand);
    if (is_message(arm)) {
      out_.line("{}& mutable_{}();", type, arm.name());
    } else {
      out_.line("{}& mutable_{}() {{ return hold_{}; }}", type, arm.name(), operand);
    }
    out_.line("{0}& set_{1}({0} value);", type, arm.name());
  }

  const Scope& scope_;
  Output out_;
};

}  // namespace

std::string emit_header(const Scope& scope, const FileDescriptor& file) {
  std::set<std::string> imports;
  for (int i = 0; i < file.dependency_count(); ++i) {
    imports.insert(scope.header_of(*file.dependency(i)));
  }
  HeaderWriter writer(scope, imports);
  writer.declarations(file);
  for (const EnumDescriptor* type : all_enums(file)) writer.enum_values(*type);
  for (int i = 0; i < file.service_count(); ++i) writer.service(*file.service(i));
  return writer.finish();
}

std::string emit_projections_header(const Scope& scope, std::span<const Record> projections) {
  std::set<std::string> imports;
  for (const Record& record : projections) imports.insert(scope.header_of(*record.message->file()));
  HeaderWriter writer(scope, imports);
  for (const Record& record : projections) writer.structure(record);
  return writer.finish();
}

std::string emit_all_messages(const Scope& scope, std::span<const FileDescriptor* const> files) {
  Output out;
  out.line("{}\n\n#pragma once\n", kGeneratedNotice);
  for (const FileDescriptor* file : files) out.line("#include \"{}\"", scope.header_of(*file));
  out.line("\nnamespace {} {{\n", scope.home().cpp_namespace);
  out.line("template <typename Visit>");
  out.open("void for_each_message(Visit visit) {{");
  for (const FileDescriptor* file : files) {
    for (const Descriptor* message : all_messages(*file)) {
      out.line("visit(std::type_identity<{}>());", scope.name_of(*message));
    }
  }
  out.close("}\n");
  out.line("}}  // namespace {}", scope.home().cpp_namespace);
  return out.text();
}

}  // namespace kelbrant::wire::compiler
