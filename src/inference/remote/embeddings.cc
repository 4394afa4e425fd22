// Parses the JSON of an answer straight into vectors of floats, because a tree of so many numbers
// would cost more than the request.

#include <cmath>
#include <cstdint>
#include <utility>

#include "inference/model/json.h"
#include "inference/remote/provider.h"

namespace kelbrant::inference {
namespace {

class Reader : public nlohmann::json_sax<Json> {
 public:
  explicit Reader(size_t count) { measured_.values.resize(count); }

  // Nothing in `fault` means that all vectors are there.
  std::string_view fault;
  bool has_error = false;  // the answer is an error object

  Measured<Embedding> take() { return std::move(measured_); }

  bool finish() {
    if (fault.empty() && items_ != measured_.values.size()) {
      fault = "not one vector for each text";
    }
    return fault.empty();
  }

  bool null() override { return true; }
  bool boolean(bool) override { return wrong_in_vector(); }
  bool string(std::string&) override {
    has_error |= at_root(kError);
    return wrong_in_vector();
  }
  bool binary(binary_t&) override { return wrong_in_vector(); }
  bool number_integer(number_integer_t value) override {
    return number(static_cast<double>(value));
  }
  bool number_unsigned(number_unsigned_t value) override {
    if (place() == kItem && key_ == kIndex) index_ = value;
    if (place() == kUsage && key_ == kPromptTokens) measured_.input_tokens = value;
    return number(static_cast<double>(value));
  }
  bool number_float(number_float_t value, const string_t&) override { return number(value); }

  bool key(std::string& name) override {
    switch (place()) {
      case kRoot:
        key_ = name == "data"    ? kData
               : name == "usage" ? kUsage
               : name == "error" ? kError
                                 : kOther;
        break;
      case kItem:
        key_ = name == "index" ? kIndex : name == "embedding" ? kVector : kOther;
        break;
      case kUsage:
        key_ = name == "prompt_tokens" ? kPromptTokens : kOther;
        break;
      default:
        key_ = kOther;
    }
    return true;
  }

  bool start_object(size_t) override {
    has_error |= at_root(kError);
    const Place above = place();
    if (above == kVector) return refuse("a vector with something else than numbers");
    if (places_.empty()) return enter(kRoot);
    if (above == kRoot && key_ == kUsage) return enter(kUsage);
    if (above != kData) return enter(kOther);
    index_ = UINT64_MAX;
    vector_.clear();
    return enter(kItem);
  }
  bool end_object() override {
    const bool is_item = place() == kItem;
    places_.pop_back();
    return !is_item || keep_item();
  }
  bool start_array(size_t) override {
    const Place above = place();
    if (above == kVector) return refuse("a vector with something else than numbers");
    if (above == kRoot && key_ == kData) return enter(kData);
    if (above == kItem && key_ == kVector) {
      vector_.reserve(length_);
      return enter(kVector);
    }
    return enter(kOther);
  }
  bool end_array() override {
    places_.pop_back();
    return true;
  }
  bool parse_error(size_t, const std::string&, const nlohmann::detail::exception&) override {
    return refuse("no valid JSON");
  }

 private:
  // Where the parser is, and what the last key was.
  enum Place : uint8_t {
    kOther,
    kRoot,
    kData,
    kItem,
    kVector,
    kUsage,
    kError,
    kIndex,
    kPromptTokens
  };

  static constexpr size_t kMaxLevels = 128;

  Place place() const { return places_.empty() ? kOther : places_.back(); }
  bool at_root(Place key) const { return place() == kRoot && key_ == key; }

  bool enter(Place place) {
    if (places_.size() == kMaxLevels) return refuse("JSON of too many levels");
    places_.push_back(place);
    return true;
  }

  bool refuse(std::string_view why) {
    if (fault.empty()) fault = why;
    return false;
  }

  bool wrong_in_vector() {
    return place() != kVector || refuse("a vector with something else than numbers");
  }

  bool number(double value) {
    if (place() != kVector) return true;
    const auto narrow = static_cast<float>(value);
    vector_.push_back(narrow);
    return std::isfinite(narrow) || refuse("a vector with a value that is not finite");
  }

  bool keep_item() {
    if (index_ >= measured_.values.size() || !measured_.values[index_].empty()) {
      return refuse("a vector without an index of its own");
    }
    if (vector_.empty() || (items_ > 0 && vector_.size() != length_)) {
      return refuse("vectors of different lengths");
    }
    length_ = vector_.size();
    ++items_;
    measured_.values[index_] = std::exchange(vector_, {});
    return true;
  }

  Measured<Embedding> measured_;
  std::vector<Place> places_;
  Place key_ = kOther;
  uint64_t index_ = UINT64_MAX;
  Embedding vector_;
  size_t length_ = 0;
  size_t items_ = 0;
};

}  // namespace

Attempt<Measured<Embedding>> read_embeddings(std::string_view context, std::string_view answer,
                                             size_t count, std::string_view secret) {
  Reader reader(count);
  Json::sax_parse(answer, &reader);
  if (reader.has_error) {
    const auto error = parse_json(answer);
    const auto code = error ? number_at(*error, {"error", "code"}) : std::nullopt;
    if (code && *code >= 100 && *code <= 999) {
      return fail(status_failure(context, static_cast<int>(*code), answer, secret));
    }
    return fail(malformed(context, http::redacted(answer.substr(0, 512), secret)));
  }
  if (!reader.finish()) return fail(malformed(context, reader.fault));
  return reader.take();
}

}  // namespace kelbrant::inference
