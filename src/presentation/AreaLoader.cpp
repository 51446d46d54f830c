/*
 * Turns a placemark into two scene objects: a container with the visible shape, and a mark on the
 * ground. For areas, ValidatePlacemarkData must pass before RunLoad, which uses the polygon
 * without a null check. RunLoad builds one ring of vertices, from which the divided outline, the
 * ground mark and the labels all come. The default loader places a ball at the latitude and
 * longitude instead.
 */
#include "AreaLoader.h"

#include "AreaBuilder.h"
#include "LabelBuilders.h"
#include "ProceduralMeshUtils.h"
#include "SceneExtensions.h"
#include "ShownHeights.h"
#include "Text.h"

namespace plom {
namespace {

// Returns null if the geometry is missing or is not a polygon.
const PolygonGeometry* PolygonOf(const PlacemarkBaseDataViewModel& placemark) {
  return dynamic_cast<const PolygonGeometry*>(placemark.Geometry.get());
}

// Returns the type that was recorded. placemark.ObjectType may differ: UnknownLoader changes it from Unknown to Area.
ObjectType RecordedObjectType(const PlacemarkBaseDataViewModel& placemark) {
  return placemark.ObjectTypeData ? placemark.ObjectTypeData->ObjectType : placemark.ObjectType;
}

}  // namespace

void AreaLoader::ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const {
  constexpr std::size_t MIN_POINT_COUNT = 3;
  ValidateGeometryType(placemark, {GeometryType::Polygon});
  const PolygonGeometry* polygon = PolygonOf(placemark);
  if (!polygon) throw std::invalid_argument("Missing polygon geometry for area " + placemark.Id);
  if (polygon->Points.size() < MIN_POINT_COUNT)
    throw std::invalid_argument(
        Format("Invalid geometry of the area placemarkViewModel with id {0}, area should have at least 3 points, it "
               "has {1}",
               placemark.Id, polygon->Points.size()));
}

LoadedPlacemarkParts AreaLoader::RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) {
  constexpr float MAX_SIDE_LENGTH = 20;  // metres; longer sides are divided, so that they follow the ground
  const PolygonGeometry* polygon = PolygonOf(*placemark);
  const auto* areaData = dynamic_cast<const AreaDataViewModel*>(placemark->ObjectTypeData.get());
  // Without area data or a height, the extrusion is 0 and the area is flat.
  const auto extrusionHeight = static_cast<float>(areaData ? areaData->Height.value_or(0) : 0);
  const bool isHeightAbsolute = IsAbsoluteElevation(*placemark);

  const std::vector<double> shownHeights = ShownHeights(*placemark, *polygon);
  std::vector<Vector3> ring;
  bool isUnderground = true;
  for (const PointGeometry& point : polygon->Points) {
    // One vertex is added per point, so ring.size() is the index of the current point.
    const double altitude = shownHeights[ring.size()];
    Vector3 vertex = GetWorldCoordinatesFromGeodetic({point.Latitude, point.Longitude, altitude}, origin);
    // With a negative extrusion, the vertex itself counts as the top.
    const Vector3 topVertex = vertex + UP * std::max(extrusionHeight, 0.0f);
    // The calculated height is relative to the plane that touches the Earth at the origin. The area needs its height
    // above the terrain or the ellipsoid instead, as these already follow the Earth's curvature.
    vertex.y = static_cast<float>(altitude);
    // The area counts as underground only if its top is underground at every vertex. With relative
    // heights, an altitude of -3 and an extrusion of 2 give -1, which keeps the flag, while an
    // extrusion of 4 gives 1, and one such vertex is enough to clear it.
    isUnderground = isUnderground && (isHeightAbsolute ? IsUnderground(topVertex, true)
                                                       : vertex.y + std::max(extrusionHeight, 0.0f) < 0);
    ring.push_back(vertex);
  }
  // Closes the ring by repeating its first vertex. This needs a ring that is not empty, which the
  // minimum of three points ensures.
  ring.push_back(ring.front());
  std::vector<Vector3> detailedRing = ProceduralMeshUtils::DetailLineVertices(ring, MAX_SIDE_LENGTH);
  // The heights are copied now, because detailedRing is moved into CreateArea below and
  // OnSurfaceArea still needs them.
  std::vector<float> detailedAltitudes;
  for (const Vector3& vertex : detailedRing) detailedAltitudes.push_back(vertex.y);

  const std::string name = FormPlacemarkName(*placemark);
  const auto container = SceneObject::Create(name);
  const auto areaObject = AreaBuilder::CreateArea(name, placemark->MainColor, RecordedObjectType(*placemark),
                                                  extrusionHeight, std::move(detailedRing));
  areaObject->SetParent(&*container);
  areaObject->Add<PlacemarkController>().PlacemarkViewModel = placemark;
  areaObject->Add<OnSurfaceArea>().Init(*areaObject->Get<AreaRenderer>(), std::move(detailedAltitudes),
                                        HeightReferenceFor(isHeightAbsolute));

  const auto groundMark = CreateLineProjection(*placemark, ring, 0, {});
  ConfigureInformationHelper(*container, *areaObject, *groundMark, *placemark, isUnderground);
  if (HasLabel(*placemark)) {
    // Lifts the ring to the top of the area for the labels. This must come after the ground mark,
    // which is made from the base heights.
    for (Vector3& vertex : ring) vertex.y += std::max(extrusionHeight, 0.0f);
    AreaLabelBuilder::CreateLabels(*placemark, *container, ring, HeightReferenceFor(isHeightAbsolute), Scene());
  }
  return {container, groundMark};
}

LoadedPlacemarkParts DefaultLoader::RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) {
  const Vector3 position = GetWorldCoordinatesFromGeodetic({placemark->Latitude, placemark->Longitude}, origin);
  const auto container = SceneObject::Create("Container");
  const auto ball = CreateFallbackBall(*placemark, *container, position, 0, HeightReferenceFor(false));
  Log().LogInfoFormat("Load default placemarkViewModel with id {0}, external id {1}, coordinates {2} {3}, {4} {5} {6}",
                      placemark->Id, placemark->ExternalId, placemark->Latitude, placemark->Longitude,
                      ball->Position().x, ball->Position().y, ball->Position().z);
  const auto groundMark = CreatePointProjection(*placemark, position);
  // Tests the lowest point of the container, so the ball must already be in it. Areas are tested
  // at their top instead.
  const bool isUnderground = IsUnderground(GetObjectBounds(*container).Minimum, false);
  ConfigureInformationHelper(*container, *ball, *groundMark, *placemark, isUnderground);
  return {container, groundMark};
}

}  // namespace plom
