#include <algorithm>
#include <functional>

#include "wire/compiler/emit.h"

namespace kelbrant::wire::compiler {
namespace {

// The tag of runtime/forms.h for one value of the field.
std::string form_of(const FieldDescriptor& field, bool secret = false) {
  if (field.is_map()) {
    return fmt::format("rt::Entry<{}, {}>", form_of(*field.message_type()->map_key()),
                       form_of(*field.message_type()->map_value(), secret));
  }
  if (secret) return "rt::Secret";
  if (is_message(field)) return "rt::Nested";
  if (!is_string(field)) return "rt::Number";
  return field.type() == FieldDescriptor::TYPE_STRING ? "rt::Text" : "rt::Blob";
}

std::string form_tag(const FieldDescriptor& field, bool secret = false) {
  return form_of(field, secret) + "{}";
}

const std::string& name_of(const Member& member) {
  return member.oneof ? member.oneof->name() : member.fields[0]->name();
}

// A oneof is written at the place of its lowest arm.
std::vector<Member> in_wire_order(std::vector<Member> members) {
  std::ranges::sort(members, {}, [](const Member& member) {
    return std::ranges::min(member.fields, {}, &FieldDescriptor::number)->number();
  });
  return members;
}

// One field as a statement of a generated function sees it.
struct Use {
  const Member& member;
  const FieldDescriptor& field;
  std::string value;  // "m.name", "*m.kind.int_value()"
};

class SourceWriter {
 public:
  SourceWriter(const Scope& scope, const std::string& header) : scope_(scope) {
    out_.line("{}\n\n#include \"{}\"\n", kGeneratedNotice, header);
    for (const char* part : {"checker", "printer", "reader", "writer"}) {
      out_.line("#include \"wire/runtime/{}.h\"", part);
    }
    out_.line("\nnamespace {} {{\n\nnamespace rt = wire::runtime;\n", scope.home().cpp_namespace);
  }

  std::string finish() {
    out_.line("}}  // namespace {}", scope_.home().cpp_namespace);
    return out_.text();
  }

  void enumeration(const EnumDescriptor& type) {
    out_.open("std::span<const wire::EnumValue> enum_values({}) {{", path_of(type));
    out_.open("static constexpr wire::EnumValue kValues[] = {{");
    for (int i = 0; i < type.value_count(); ++i) {
      const EnumValueDescriptor& value = *type.value(i);
      out_.line("{{{}, \"{}\", \"{}\"}},", value.number(), value.name(), debug_name(value));
    }
    out_.close("};");
    out_.line("return kValues;");
    out_.close("}\n");
  }

  void codec(const Record& record) {
    for (const Member& member : record.members) {
      if (!member.oneof) continue;
      for (const FieldDescriptor* arm : member.fields) accessors(record, *arm);
    }
    out_.line("bool {0}::operator==(const {0}&) const = default;\n", record.path);

    out_.open("constinit const wire::MessageType {}::kType = {{", record.path);
    out_.line(".name = \"{}\",", record.name);
    out_.line(".full_name = \"{}\",", record.message->full_name());
    read(record);
    if (contains_map(*record.message)) sort_maps(record);
    print(record);
    if (!record.projection) {
      size(record);
      write(record);
      check(record);
    }
    out_.close("};\n");
  }

 private:
  void accessors(const Record& record, const FieldDescriptor& arm) {
    const std::string& oneof = arm.containing_oneof()->name();
    const std::string owner = record.path + "::" + camel_case(oneof);
    const std::string type = scope_.value_type(arm);
    if (is_message(arm)) {
      out_.line("{0}& {1}::mutable_{2}() {{ return hold_message<{0}>(k{3}); }}", type, owner,
                arm.name(), camel_case(arm.name()));
    }
    out_.line("{0}& {1}::set_{2}({0} value) {{ return mutable_{2}() = std::move(value); }}", type,
              owner, arm.name());
    out_.open("{0} {0}::{1}({2} value) {{", record.path, identifier(arm.name()), type);
    out_.line("{} m;", record.name);
    out_.line("m.{}.mutable_{}() = std::move(value);", identifier(oneof), arm.name());
    out_.line("return m;");
    out_.close("}\n");
  }

  // Begins one function of the table; the record is `m` in it.
  void open_function(const Record& record, std::string_view name, std::string_view qualifier,
                     std::string_view parameters) {
    out_.open(".{} = []({}void* record{}) {{", name, qualifier, parameters);
    out_.line("[[maybe_unused]] auto& m = *static_cast<{}{}*>(record);", qualifier, record.path);
  }

  // One statement a member; of a oneof, the one for the arm it holds. An empty one is left out.
  void statements(const std::vector<Member>& members,
                  const std::function<std::string(const Use&)>& statement) {
    for (const Member& member : members) statements(member, statement);
  }

  void statements(const Member& member, const std::function<std::string(const Use&)>& statement) {
    const std::string variable = "m." + identifier(name_of(member));
    if (!member.oneof) {
      const std::string text = statement({member, *member.fields[0], variable});
      if (!text.empty()) out_.line("{};", text);
      return;
    }
    out_.open("switch (uint32_t{{{}.arm()}}) {{", variable);
    for (const FieldDescriptor* arm : member.fields) {
      const std::string text =
          statement({member, *arm, fmt::format("*{}.{}()", variable, identifier(arm->name()))});
      if (!text.empty()) out_.line("case {}: {}; break;", arm->number(), text);
    }
    out_.close();
  }

  void read(const Record& record) {
    open_function(record, "read", "", ", const char* begin, const char* end, rt::Reader& in");
    out_.open("return in.fields(begin, end, [&](uint32_t key, const char* at) {{");
    out_.open("switch (rt::number_of(key)) {{");
    for (const Member& member : record.members) {
      for (const FieldDescriptor* field : member.fields) {
        out_.line("case {}: return in.field({}, \"{}.{}\", m.{}{}, key, at, end);", field->number(),
                  form_tag(*field), record.name, name_of(member), identifier(name_of(member)),
                  member.oneof ? fmt::format(".mutable_{}()", field->name()) : "");
      }
    }
    out_.line("default: return in.skip(key, at, end);");
    out_.close();
    out_.close("});");
    out_.close("},");
  }

  void sort_maps(const Record& record) {
    open_function(record, "sort_maps", "", "");
    statements(record.members, [](const Use& use) {
      const bool has_maps =
          use.field.is_map() || (is_message(use.field) && contains_map(*use.field.message_type()));
      return has_maps ? fmt::format("rt::sort_maps({})", use.value) : "";
    });
    out_.close("},");
  }

  void print(const Record& record) {
    open_function(record, "print", "const ", ", [[maybe_unused]] rt::Printer& out");
    for (const Member& member : record.members) {
      const std::string& name = name_of(member);
      if (member.oneof) out_.line("if (!m.{}) out.no_arm(\"{}\");", identifier(name), name);
      statements(member, [&](const Use& use) {
        const std::string form = form_tag(use.field, is_secret(use.field));
        if (!member.oneof) return fmt::format("out.field({}, \"{}\", {})", form, name, use.value);
        return fmt::format("out.arm({}, \"{}\", \"{}\", {})", form, name,
                           camel_case(use.field.name()), use.value);
      });
    }
    out_.close("},");
  }

  void size(const Record& record) {
    open_function(record, "size", "const ", "");
    out_.line("size_t size = 0;");
    statements(record.members, [](const Use& use) {
      return fmt::format("size += rt::{}_size({}, {}, {})", use.member.oneof ? "value" : "field",
                         form_tag(use.field), use.field.number(), use.value);
    });
    out_.line("return size;");
    out_.close("},");
  }

  void write(const Record& record) {
    open_function(record, "write", "const ", ", char* at");
    std::vector<Member> members = in_wire_order(record.members);
    std::ranges::reverse(members);
    statements(members, [](const Use& use) {
      return fmt::format("at = rt::put_{}({}, {}, {}, at)", use.member.oneof ? "value" : "field",
                         form_tag(use.field), use.field.number(), use.value);
    });
    out_.line("return at;");
    out_.close("},");
  }

  void check(const Record& record) {
    open_function(record, "check", "const ", ", [[maybe_unused]] rt::Checker& checker");
    statements(in_wire_order(record.members), [&](const Use& use) -> std::string {
      if (!is_message(use.field) && use.field.type() != FieldDescriptor::TYPE_STRING) return "";
      return fmt::format("checker.field({}, \"{}.{}\", {})", form_tag(use.field), record.name,
                         name_of(use.member), use.value);
    });
    out_.close("},");
  }

  const Scope& scope_;
  Output out_;
};

}  // namespace

std::string emit_source(const Scope& scope, const FileDescriptor& file) {
  SourceWriter writer(scope, scope.header_of(file));
  for (const EnumDescriptor* type : all_enums(file)) writer.enumeration(*type);
  for (const Descriptor* message : all_messages(file)) writer.codec(whole_record(*message));
  return writer.finish();
}

std::string emit_projections_source(const Scope& scope, std::span<const Record> projections) {
  SourceWriter writer(scope, scope.home().directory + "/projections.h");
  for (const Record& record : projections) writer.codec(record);
  return writer.finish();
}

}  // namespace kelbrant::wire::compiler
