#include "wire/runtime/printer.h"

#include <fmt/core.h>

#include "base/text/text.h"

namespace kelbrant::wire::runtime {

void Printer::message(const MessageType& type, const void* record) {
  const bool outer = std::exchange(has_fields_, false);
  put(type.name);
  type.print(record, *this);
  if (std::exchange(has_fields_, outer)) put(" }");
}

void Printer::no_arm(const char* oneof) {
  label(oneof);
  put("None");
}

void Printer::print(Number, bool value) { put(value ? "true" : "false"); }
void Printer::print(Number, int32_t value) { put(std::to_string(value)); }
void Printer::print(Number, uint32_t value) { put(std::to_string(value)); }
void Printer::print(Number, int64_t value) { put(std::to_string(value)); }
void Printer::print(Number, uint64_t value) { put(std::to_string(value)); }
void Printer::print(Number, float value) { put(debug_float(value)); }
void Printer::print(Number, double value) { put(debug_float(value)); }
void Printer::print(Text, std::string_view text) { put(quoted_text(text)); }
void Printer::print(Blob, std::string_view bytes) { put(byte_list(bytes)); }
void Printer::print(Secret, std::string_view bytes) {
  put(fmt::format("<{} bytes>", bytes.size()));
}

void Printer::label(const char* name) {
  put(std::exchange(has_fields_, true) ? ", " : " { ");
  put(name);
  put(": ");
}

void Printer::put(std::string_view text) { text_ += text; }

}  // namespace kelbrant::wire::runtime
