/*
 * Reads and writes the drawing data of a placemark as the class that fits its type. Reading looks
 * at "ObjectType" first and, for points and lines, then at the subtype. Writing goes the other
 * way: it finds the class by trying casts and derives the subtype from it. The subtype is a
 * virtual method and not a described member, so the writer has to add it to the JSON itself.
 */
#include "ObjectTypeData.h"

namespace plom {
namespace {

template <class Data>
ObjectTypeDataPtr ReadAs(const JsonValue& value) {
  return std::make_shared<Data>(value.As<Data>());
}

ObjectTypeDataPtr ReadPointData(const JsonValue& value) {
  switch (value.RequiredMember("PointSubtype").As<PointSubtype>()) {
    case PointSubtype::Object: return ReadAs<ObjectPointDataViewModel>(value);
    case PointSubtype::Manhole: return ReadAs<ManholePointDataViewModel>(value);
    case PointSubtype::Custom: return ReadAs<CustomPointDataViewModel>(value);
    // Points of other subtypes keep only the members common to all points, and are later written
    // with the subtype Unknown.
    default: return ReadAs<UnknownPointDataViewModel>(value);
  }
}

// Reads lines with an unknown subtype, which newer servers may send, as plain lines.
ObjectTypeDataPtr ReadLineData(const JsonValue& value) {
  switch (value.RequiredMember("LineSubtype").As<LineSubtype>()) {
    case LineSubtype::Pipe: return ReadAs<PipeLineDataViewModel>(value);
    default: return ReadAs<PlainLineDataViewModel>(value);
  }
}

// If the object has the type Data, writes its members and its subtype, and returns true. Otherwise returns false.
template <class Data, class Subtype>
bool WriteIfOfType(JsonWriter& writer, const ObjectTypeDataPtr& data, const char* subtypeName, Subtype subtype) {
  const auto* typedData = dynamic_cast<const Data*>(data.get());
  if (!typedData) return false;
  writer.BeginObject();
  // The object is opened and filled here, not by one WriteJson call for the whole record, so that
  // the subtype can still be added before it is closed.
  VisitMembers<Data>([&](std::string_view member, auto pointer) {
    writer.Name(member);
    WriteJson(writer, typedData->*pointer);
  });
  writer.Name(subtypeName);
  WriteJson(writer, subtype);
  writer.EndObject();
  return true;
}

}  // namespace

bool ObjectTypeDataViewModel::IsPointOfType(PointSubtype subtype) const {
  // The cast gives null for lines, areas and the base class, so only point classes are asked for
  // their subtype.
  const auto* pointData = dynamic_cast<const PointDataViewModel*>(this);
  return ObjectType == plom::ObjectType::Point && pointData && pointData->PointSubtype() == subtype;
}

bool ObjectTypeDataViewModel::IsLineOfType(LineSubtype subtype) const {
  const auto* lineData = dynamic_cast<const LineDataViewModel*>(this);
  return ObjectType == plom::ObjectType::Line && lineData && lineData->LineSubtype() == subtype;
}

ObjectTypeDataPtr JsonConverter<ObjectTypeDataPtr>::Read(const JsonValue& value) {
  if (value.IsNull()) return nullptr;
  switch (value.RequiredMember("ObjectType").As<ObjectType>()) {
    case ObjectType::Point: return ReadPointData(value);
    case ObjectType::Line: return ReadLineData(value);
    case ObjectType::Area: return ReadAs<AreaDataViewModel>(value);
    // Unknown objects and 3D models keep nothing but their ObjectType.
    default: return ReadAs<ObjectTypeDataViewModel>(value);
  }
}

void JsonConverter<ObjectTypeDataPtr>::Write(JsonWriter& writer, const ObjectTypeDataPtr& data) {
  if (!data) return writer.Null();
  // The chain stops at the first class that fits, so only one object is written. The order does
  // not matter, because these classes are final and an object can match just one of them.
  const bool isWritten =
      WriteIfOfType<ObjectPointDataViewModel>(writer, data, "PointSubtype", PointSubtype::Object) ||
      WriteIfOfType<ManholePointDataViewModel>(writer, data, "PointSubtype", PointSubtype::Manhole) ||
      WriteIfOfType<CustomPointDataViewModel>(writer, data, "PointSubtype", PointSubtype::Custom) ||
      WriteIfOfType<UnknownPointDataViewModel>(writer, data, "PointSubtype", PointSubtype::Unknown) ||
      WriteIfOfType<PipeLineDataViewModel>(writer, data, "LineSubtype", LineSubtype::Pipe) ||
      WriteIfOfType<PlainLineDataViewModel>(writer, data, "LineSubtype", LineSubtype::Line);
  if (isWritten) return;
  // Areas have no subtype. The cast is needed because the last line, which sees only the base
  // class, would leave out Height.
  if (const auto* areaData = dynamic_cast<const AreaDataViewModel*>(data.get())) return WriteJson(writer, *areaData);
  if (const auto* customData = dynamic_cast<const CustomDataViewModel*>(data.get()))
    return WriteJson(writer, *customData);
  WriteJson(writer, *data);
}

}  // namespace plom
