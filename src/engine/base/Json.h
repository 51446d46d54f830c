// JSON from and to described records, in one pass over the text and without a second copy of it.
//
// Names match in any case, unknown members are skipped, missing ones keep their initial value. Null leaves texts, lists,
// maps, records and pointers empty and an std::optional absent; into a number, boolean, enum or Guid it is an error.
// Enum numbers that no member has survive. Maps keep their order when the type does (JsonMap). Numbers that are not
// finite are written as null, others in their shortest form, enums as integers, absent values as null.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Describe.h"

namespace plom {

// Text that is no JSON, or JSON of the wrong shape; the message names the member and what was expected.
class JsonError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

enum class JsonKind { Null, Boolean, Number, Text, Array, Object };

// A view of one value in a document that is being read. It does not outlive the reading.
class JsonValue;
// Appends values to a text.
class JsonWriter;

// How a type that describes itself with a converter of its own is read and written; specialise it for such types:
//   static T Read(const JsonValue& value);
//   static void Write(JsonWriter& writer, const T& value);
template <class T>
struct JsonConverter;

template <class T>
T FromJson(std::string_view text);

template <class T>
std::string ToJson(const T& value);

// A text-keyed map that keeps the order of the document.
template <class V>
using JsonMap = std::vector<std::pair<std::string, V>>;

// A document of unknown shape, kept after reading.
struct JsonNode;

}  // namespace plom
