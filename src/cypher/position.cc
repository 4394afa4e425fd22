#include "cypher/position.h"

#include "base/text/utf8.h"

namespace kelbrant::cypher {

LineColumn line_column(std::string_view script, size_t offset) {
  LineColumn place;
  for (std::string_view rest = script; !rest.empty() && script.size() - rest.size() < offset;) {
    if (take_code_point(rest) == '\n') {
      ++place.line;
      place.column = 1;
    } else {
      ++place.column;
    }
  }
  return place;
}

}  // namespace kelbrant::cypher
