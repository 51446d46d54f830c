/*
 * Decides what kind of object a placemark is, hands out its geometries by type, and provides its
 * header texts and the JSON conversion of placemark lists. A known ObjectType decides the kind;
 * GeometryType counts only while ObjectType is Unknown. The geometry getters check the kind first
 * and then collect the single geometry or all parts of a multi-geometry. The pointers they return
 * share the placemark's geometries, so a change through them changes the placemark.
 */
#include "PlacemarkData.h"

#include "ReadValidRecords.h"

namespace plom {
namespace {

// The ArcGIS marker for a null field counts as no text, so that it does not become a header.
bool HasText(const std::string& text) { return !text.empty() && text != ARCGIS_NULL_FIELD_VALUE; }

const MultiGeometry& MultiGeometryOf(const PlacemarkBaseDataViewModel& placemark) {
  if (placemark.IsGeometryEmpty())
    throw std::invalid_argument("Placemark " + placemark.Id + " has a multi-geometry without parts.");
  // The cast is unchecked and relies on the test above. That test also passes single geometries
  // and 3D models, so callers must first make sure that GeometryType is MultiGeometry and the
  // object is not a 3D model.
  return static_cast<const MultiGeometry&>(*placemark.Geometry);
}

bool IsPlacemarkOfType(const PlacemarkBaseDataViewModel& placemark, ObjectType objectType, GeometryType geometryType) {
  if (placemark.ObjectType != ObjectType::Unknown) return placemark.ObjectType == objectType;
  // The first part stands for all. With an unknown ObjectType and the parts {Line, Point}, IsLine
  // is true, but GetLineGeometry then throws at the point. Without a first part, the kind check
  // itself throws.
  if (placemark.GeometryType == GeometryType::MultiGeometry)
    return MultiGeometryOf(placemark).Geometries.front()->GeometryType == geometryType;
  return placemark.GeometryType == geometryType;
}

template <class Geometry>
std::shared_ptr<Geometry> CastGeometryOrThrow(const PlacemarkBaseDataViewModel& placemark,
                                              const GeometryPtr& geometry) {
  // Tests the actual class, not the GeometryType field. A null geometry or a nested multi-geometry
  // fails here too.
  auto typedGeometry = std::dynamic_pointer_cast<Geometry>(geometry);
  if (!typedGeometry)
    throw std::invalid_argument("Placemark " + placemark.Id + " has a geometry of another type than it says.");
  return typedGeometry;
}

template <class Geometry>
std::vector<std::shared_ptr<Geometry>> GeometriesOf(const PlacemarkBaseDataViewModel& placemark, GeometryType type) {
  std::vector<std::shared_ptr<Geometry>> geometries;
  if (placemark.GeometryType == GeometryType::MultiGeometry) {
    for (const auto& part : MultiGeometryOf(placemark).Geometries)
      geometries.push_back(CastGeometryOrThrow<Geometry>(placemark, part));
  } else if (placemark.GeometryType == type) {
    geometries.push_back(CastGeometryOrThrow<Geometry>(placemark, placemark.Geometry));
  } else {
    // Reached if the two types disagree, for example ObjectType Point with GeometryType Line.
    // IsPoint accepts this placemark, so callers of the getters must be ready for an empty list.
    WriteLog(LogKind::Error, "Incorrect geometry type.");
  }
  return geometries;
}

template <class List>
List ReadPlacemarks(const JsonValue& value) {
  List placemarks;
  // Assigns only the vector part of the list. SkippedIds is a separate member, which
  // ReadValidRecords receives by pointer.
  static_cast<typename List::vector&>(placemarks) =
      ReadValidRecords<typename List::value_type>(value, "A placemark", &placemarks.SkippedIds);
  return placemarks;
}

}  // namespace

std::string PlacemarkDataViewModel::ValidateHeaderText() const {
  // Id is the last resort and is returned unchecked. With an empty Title and the ExternalId "A7",
  // the result is "A7".
  return HasText(Title) ? Title : HasText(ExternalId) ? ExternalId : Id;
}

std::string PlacemarkDataViewModel::ValidateLayerHeaderText() const { return Header.empty() ? LayerName : Header; }

bool PlacemarkBaseDataViewModel::IsPoint() const {
  return IsPlacemarkOfType(*this, ObjectType::Point, GeometryType::Point);
}
bool PlacemarkBaseDataViewModel::IsLine() const {
  return IsPlacemarkOfType(*this, ObjectType::Line, GeometryType::Line);
}
bool PlacemarkBaseDataViewModel::IsArea() const {
  return IsPlacemarkOfType(*this, ObjectType::Area, GeometryType::Polygon);
}

bool PlacemarkBaseDataViewModel::IsModel() const {
  // Unlike the other three checks, this one never looks into a multi-geometry and so cannot throw
  // for an empty one.
  if (ObjectType != plom::ObjectType::Unknown) return ObjectType == plom::ObjectType::Model3D;
  return GeometryType == plom::GeometryType::Model || GeometryType == plom::GeometryType::Mesh;
}

std::vector<std::shared_ptr<PointGeometry>> PlacemarkBaseDataViewModel::GetPointGeometry() const {
  if (!IsPoint()) throw std::invalid_argument("Incorrect object type for 'GetPointGeometry' operation.");
  return GeometriesOf<PointGeometry>(*this, plom::GeometryType::Point);
}

std::vector<std::shared_ptr<LineGeometry>> PlacemarkBaseDataViewModel::GetLineGeometry() const {
  if (!IsLine()) throw std::invalid_argument("Incorrect object type for 'GetLineGeometry' operation.");
  return GeometriesOf<LineGeometry>(*this, plom::GeometryType::Line);
}

std::vector<std::shared_ptr<PolygonGeometry>> PlacemarkBaseDataViewModel::GetPoligonGeometries() const {
  if (!IsArea()) throw std::invalid_argument("Incorrect object type for 'GetPoligonGeometries' operation.");
  return GeometriesOf<PolygonGeometry>(*this, plom::GeometryType::Polygon);
}

bool PlacemarkBaseDataViewModel::IsGeometryEmpty() const {
  // False does not mean that a geometry exists: a single geometry that is null also gives false.
  if (ObjectType == plom::ObjectType::Model3D || GeometryType != plom::GeometryType::MultiGeometry) return false;
  const auto* multiGeometry = dynamic_cast<const MultiGeometry*>(Geometry.get());
  // Only the first part is tested for null, because the kind check dereferences it. A later null
  // part makes the geometry getters throw.
  return !multiGeometry || multiGeometry->Geometries.empty() || !multiGeometry->Geometries.front();
}

// Records with the same Id in two data sources get different results.
std::string PlacemarkBaseDataViewModel::UniqueId() const { return Id + "_" + DataSourceId.Text(); }

bool PlacemarkBaseDataViewModel::IsLabelConfigured() const {
  // A configuration alone is not enough: with text and riser off and the marker None, there is
  // nothing to show.
  return LabelConfiguration && (LabelConfiguration->ShowText || LabelConfiguration->ShowRiser ||
                                LabelConfiguration->LabelMarker != LabelMarkerViewModel::None);
}

using BaseList = PlacemarkList<PlacemarkBaseDataViewModel>;
BaseList JsonConverter<BaseList>::Read(const JsonValue& value) { return ReadPlacemarks<BaseList>(value); }
void JsonConverter<BaseList>::Write(JsonWriter& writer, const BaseList& placemarks) {
  WriteRecords(writer, placemarks);
}

using FullList = PlacemarkList<PlacemarkFullDataViewModel>;
// Takes the same path as the list of base records, so skipped placemarks are handled alike in
// both.
FullList JsonConverter<FullList>::Read(const JsonValue& value) { return ReadPlacemarks<FullList>(value); }
void JsonConverter<FullList>::Write(JsonWriter& writer, const FullList& placemarks) {
  WriteRecords(writer, placemarks);
}

}  // namespace plom
