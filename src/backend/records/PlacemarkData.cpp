#include "PlacemarkData.h"

#include <span>

#include "ReadableRecords.h"

namespace plom {
namespace {

constexpr double NO_ALTITUDE = 1e-9;

bool IsHeight(double metres) {
  constexpr double HIGHEST = 9000;
  return std::abs(metres) < HIGHEST;  // NaN is none
}

bool HasText(const std::string& text) { return !text.empty() && text != ARCGIS_NULL_FIELD_VALUE; }

const MultiGeometry& PartsOf(const PlacemarkBaseDataViewModel& placemark) {
  if (placemark.IsShapeless())
    throw std::invalid_argument("Placemark " + placemark.Id + " has a multi-geometry without parts.");
  return static_cast<const MultiGeometry&>(*placemark.Geometry);
}

bool IsOfKind(const PlacemarkBaseDataViewModel& placemark, ObjectType objectType, GeometryType geometryType) {
  if (placemark.ObjectType != ObjectType::Unknown) return placemark.ObjectType == objectType;
  if (placemark.GeometryType == GeometryType::MultiGeometry)
    return PartsOf(placemark).Geometries.front()->GeometryType == geometryType;
  return placemark.GeometryType == geometryType;
}

template <class Geometry>
std::shared_ptr<Geometry> Cast(const PlacemarkBaseDataViewModel& placemark, const GeometryPtr& geometry) {
  auto cast = std::dynamic_pointer_cast<Geometry>(geometry);
  if (!cast) throw std::invalid_argument("Placemark " + placemark.Id + " has a geometry of another type than it says.");
  return cast;
}

template <class Geometry>
std::vector<std::shared_ptr<Geometry>> GeometriesOf(const PlacemarkBaseDataViewModel& placemark, GeometryType type) {
  std::vector<std::shared_ptr<Geometry>> geometries;
  if (placemark.GeometryType == GeometryType::MultiGeometry) {
    for (const auto& part : PartsOf(placemark).Geometries) geometries.push_back(Cast<Geometry>(placemark, part));
  } else if (placemark.GeometryType == type) {
    geometries.push_back(Cast<Geometry>(placemark, placemark.Geometry));
  } else {
    WriteLog(LogKind::Error, "Incorrect geometry type.");
  }
  return geometries;
}

// Where databases know no height they write a number that can be none: 9999, -99999, the smallest that there is.
void ForgetFalseHeights(std::span<PointGeometry> points) {
  for (PointGeometry& point : points)
    if (point.Altitude && !IsHeight(*point.Altitude)) point.Altitude.reset();
}

void ForgetFalseHeights(IObjectGeometry* geometry) {
  if (auto* point = dynamic_cast<PointGeometry*>(geometry)) ForgetFalseHeights({point, 1});
  if (auto* line = dynamic_cast<LineGeometry*>(geometry)) ForgetFalseHeights(line->Points);
  if (auto* polygon = dynamic_cast<PolygonGeometry*>(geometry)) ForgetFalseHeights(polygon->Points);
  if (auto* parts = dynamic_cast<MultiGeometry*>(geometry))
    for (const GeometryPtr& part : parts->Geometries) ForgetFalseHeights(part.get());
}

template <class Record>
std::vector<std::shared_ptr<Record>> ReadPlacemarks(const JsonValue& list) {
  auto placemarks = ReadReadable<std::shared_ptr<Record>>(list, "A placemark");
  for (const auto& placemark : placemarks) {
    if (!placemark) continue;
    ForgetFalseHeights(placemark->Geometry.get());
    if (!IsHeight(placemark->Altitude)) placemark->Altitude = 0;
  }
  return placemarks;
}

}  // namespace

std::string PlacemarkDataViewModel::ValidateHeaderText() const {
  return HasText(Title) ? Title : HasText(ExternalId) ? ExternalId : Id;
}

std::string PlacemarkDataViewModel::ValidateLayerHeaderText() const { return Header.empty() ? LayerName : Header; }

double PlacemarkDataViewModel::GetAltitudeOrDefault(std::optional<double> value) const {
  const bool useOwn = !value || AltitudeMode == plom::AltitudeMode::ClampToGround || std::abs(*value) < NO_ALTITUDE;
  return useOwn ? Altitude : *value;
}

bool PlacemarkBaseDataViewModel::IsPoint() const { return IsOfKind(*this, ObjectType::Point, GeometryType::Point); }
bool PlacemarkBaseDataViewModel::IsLine() const { return IsOfKind(*this, ObjectType::Line, GeometryType::Line); }
bool PlacemarkBaseDataViewModel::IsArea() const { return IsOfKind(*this, ObjectType::Area, GeometryType::Polygon); }

bool PlacemarkBaseDataViewModel::IsModel() const {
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

bool PlacemarkBaseDataViewModel::IsShapeless() const {
  if (ObjectType == plom::ObjectType::Model3D || GeometryType != plom::GeometryType::MultiGeometry) return false;
  const auto* parts = dynamic_cast<const MultiGeometry*>(Geometry.get());
  return !parts || parts->Geometries.empty() || !parts->Geometries.front();
}

std::string PlacemarkBaseDataViewModel::UniqueId() const { return Id + "_" + DataSourceId.Text(); }

bool PlacemarkBaseDataViewModel::IsLabelConfigured() const {
  return LabelConfiguration && (LabelConfiguration->ShowText || LabelConfiguration->ShowRiser ||
                                LabelConfiguration->LabelMarker != LabelMarkerViewModel::None);
}

std::vector<PlacemarkPtr> JsonConverter<std::vector<PlacemarkPtr>>::Read(const JsonValue& value) {
  return ReadPlacemarks<PlacemarkBaseDataViewModel>(value);
}
void JsonConverter<std::vector<PlacemarkPtr>>::Write(JsonWriter& writer, const std::vector<PlacemarkPtr>& placemarks) {
  WriteRecords(writer, placemarks);
}

std::vector<PlacemarkFullPtr> JsonConverter<std::vector<PlacemarkFullPtr>>::Read(const JsonValue& value) {
  return ReadPlacemarks<PlacemarkFullDataViewModel>(value);
}
void JsonConverter<std::vector<PlacemarkFullPtr>>::Write(JsonWriter& writer,
                                                         const std::vector<PlacemarkFullPtr>& placemarks) {
  WriteRecords(writer, placemarks);
}

}  // namespace plom
