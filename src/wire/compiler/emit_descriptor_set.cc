#include <google/protobuf/descriptor.pb.h>

#include "wire/compiler/emit.h"

namespace kelbrant::wire::compiler {
namespace {

std::string escaped(std::string_view bytes) {
  std::string text;
  for (const unsigned char byte : bytes) {
    const bool plain = byte >= ' ' && byte <= '~' && byte != '"' && byte != '\\' && byte != '?';
    text += plain ? std::string(1, static_cast<char>(byte)) : fmt::format("\\{:03o}", byte);
  }
  return text;
}

}  // namespace

std::string emit_descriptor_set(std::span<const FileDescriptor* const> files) {
  google::protobuf::FileDescriptorSet set;
  for (const FileDescriptor* file : files) {
    google::protobuf::FileDescriptorProto* copy = set.add_file();
    file->CopyTo(copy);
    file->CopyJsonNameTo(copy);
    file->CopySourceCodeInfoTo(copy);
  }
  const std::string bytes = set.SerializeAsString();

  constexpr size_t kBytesPerLine = 64;
  Output out;
  out.line("{}\n\n#include \"wire/descriptor_set.h\"\n", kGeneratedNotice);
  out.open("kelbrant::ByteView kelbrant::wire::descriptor_set() {{");
  out.open("return {{");
  for (size_t at = 0; at < bytes.size(); at += kBytesPerLine) {
    out.line("\"{}\"", escaped(std::string_view(bytes).substr(at, kBytesPerLine)));
  }
  out.close(fmt::format(", {}}};", bytes.size()));
  out.close();
  return out.text();
}

}  // namespace kelbrant::wire::compiler
