// Writes a Vector2d to JSON as {"x": …, "y": …}. Reading is not supported.
#pragma once

#include "Json.h"
#include "Vector2d.h"

namespace plom {

template <>
struct JsonConverter<Vector2d> {
  static Vector2d Read(const JsonValue&) { throw JsonError("Read isn't supported by Vector2dConverter"); }
  static void Write(JsonWriter& writer, const Vector2d& vector) {
    writer.BeginObject();
    writer.Name("x");
    writer.Value(vector.x);
    writer.Name("y");
    writer.Value(vector.y);
    writer.EndObject();
  }
};

}  // namespace plom
