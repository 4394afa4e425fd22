#include "wire/runtime/checker.h"

namespace kelbrant::wire::runtime {

void Checker::visit(Text, const std::string& text) {
  if (!report_.bad_text_at && !is_utf8(text)) report_.bad_text_at.emplace();
}

void Checker::blame(const char* field) {
  std::string& place = *report_.bad_text_at;
  place.append(place.empty() ? "" : ": ").append(field);
}

}  // namespace kelbrant::wire::runtime
