/*
 * Turns line records into scene objects and finds a fitting form for records of unknown type. The
 * line and pipe loaders get their vertices from VerticesOf, create a container with their own kind
 * of renderer, set its dimensions and leave the rest to AddLineMeshAndMark. There, absolute
 * heights keep the vertices as they are, while relative ones replace y with the altitude above the
 * surface. UnknownLoader rewrites the type of a line or area record and passes it to another
 * loader; for a point it creates a ball itself.
 */
#include "LineLoaders.h"

#include "LabelBuilders.h"
#include "PlacemarkColours.h"
#include "PointsConfig.h"
#include "ProjectionController.h"
#include "SceneExtensions.h"
#include "ShownHeights.h"
#include "Text.h"
#include "TubeTooltipController.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

// Divides each long segment into equal parts, so that the line follows the relief of the ground.
std::vector<Vector3> SplitLongSegments(const std::vector<Vector3>& line) {
  constexpr float MAX_SEGMENT_LENGTH = 10;  // metres
  std::vector<Vector3> detailedLine{line.front()};
  for (std::size_t i = 1; i < line.size(); ++i) {
    // A segment of 25 m gets 3 parts of about 8.3 m. The minimum of 1 matters for two equal
    // points: with 0 parts, the loop would drop the second one. The last part ends at the original
    // vertex, so bends stay where they were.
    const float segmentPartCount = std::max(std::ceil(glm::distance(line[i - 1], line[i]) / MAX_SEGMENT_LENGTH), 1.0f);
    for (float part = 1; part <= segmentPartCount; ++part)
      detailedLine.push_back(glm::mix(line[i - 1], line[i], part / segmentPartCount));
  }
  return detailedLine;
}

}  // namespace

void BaseLineLoader::ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const {
  ValidateGeometryType(placemark, {GeometryType::MultiGeometry, GeometryType::Line});
  const auto throwInvalidGeometry = [&](const std::string& problem) {
    throw std::invalid_argument("Invalid geometry of the tube placemarkViewModel with id " + placemark.Id + ", " +
                                problem);
  };
  if (const auto* multiGeometry = dynamic_cast<const MultiGeometry*>(placemark.Geometry.get())) {
    const std::size_t geometryCount = placemark.IsGeometryEmpty() ? 0 : multiGeometry->Geometries.size();
    if (geometryCount != 1) throwInvalidGeometry(Format("multigeometry should have 1 line, it has {0}", geometryCount));
    // The lambda above always throws, so this line is reached only with exactly one geometry, and
    // front() exists.
    const GeometryType type = multiGeometry->Geometries.front()->GeometryType;
    if (type != GeometryType::Line)
      throwInvalidGeometry(Format("multigeometry should have 1 line, type is incorrect {0}", type));
  }
  const std::size_t pointCount = placemark.GetLineGeometry().at(0)->Points.size();
  if (pointCount < 2) throwInvalidGeometry(Format("line should have at least 2 points, it has {0}", pointCount));
}

std::vector<Vector3> BaseLineLoader::VerticesOf(const PlacemarkBaseDataViewModel& placemark,
                                                const GeoCoordinate& origin, const char* problem) {
  const auto* lineGeometry = dynamic_cast<const LineGeometry*>(placemark.Geometry.get());
  if (!lineGeometry) throw std::invalid_argument(problem);
  // The loop below runs over the heights and uses the same index for the points, so both must have
  // the same order.
  const std::vector<double> heights = ShownHeights(placemark, *lineGeometry);
  std::vector<Vector3> vertices;
  for (std::size_t i = 0; i < heights.size(); ++i)
    vertices.push_back(GetWorldCoordinatesFromGeodetic(
        {lineGeometry->Points[i].Latitude, lineGeometry->Points[i].Longitude, heights[i]}, origin));
  return vertices;
}

std::vector<float> BaseLineLoader::AltitudesOf(const PlacemarkBaseDataViewModel& placemark) {
  // The cast to a reference throws std::bad_cast if the geometry is not a line. RunLoad has
  // already ruled that out through VerticesOf.
  const std::vector<double> heights = ShownHeights(placemark, dynamic_cast<const LineGeometry&>(*placemark.Geometry));
  return {heights.begin(), heights.end()};
}

// With relative heights, a single vertex at 0 or above is enough to make the line count as above
// ground: -2, -1, 0 gives false. With absolute heights, the two ends and the highest vertex are
// tested against the surface. The line must not be empty, because front() and the highest vertex
// are read unchecked.
bool BaseLineLoader::IsLineUnderground(const std::vector<Vector3>& vertices, const std::vector<float>& altitudes,
                                       bool isAbsoluteElevation) const {
  if (!isAbsoluteElevation)
    return std::all_of(altitudes.begin(), altitudes.end(), [](float altitude) { return altitude < 0; });
  const Vector3 highestVertex =
      *std::max_element(vertices.begin(), vertices.end(), [](const Vector3& a, const Vector3& b) { return a.y < b.y; });
  return IsUnderground(vertices.front(), true) && IsUnderground(vertices.back(), true) &&
         IsUnderground(highestVertex, true);
}

LoadedPlacemarkParts BaseLineLoader::AddLineMeshAndMark(const Ref<SceneObject>& container,
                                                        AbstractLineRenderer& renderer, const PlacemarkPtr& placemark,
                                                        const std::vector<Vector3>& vertices) {
  const bool isHeightAbsolute = IsAbsoluteElevation(*placemark);
  SceneObject& lineObject = renderer.Object();
  lineObject.Get<MeshRenderer>()->SetSharedMaterial(
      _materialsByColour.Get(ColourOrFallback(*placemark, placemark->MainColor)));
  lineObject.Add<PlacemarkController>().PlacemarkViewModel = placemark;
  std::vector<float> altitudes = AltitudesOf(*placemark);
  const bool isUnderground = IsLineUnderground(vertices, altitudes, isHeightAbsolute);
  std::vector<Vector3> drawnVertices = vertices;
  // The altitudes must be rebuilt after the split, because OnSurfaceLine gets them together with
  // the renderer's vertices. Points 24 m apart with altitudes 0 and 3 become four vertices with
  // altitudes 0, 1, 2 and 3. The original vertices stay unchanged for the mark on the ground.
  if (!isHeightAbsolute) {
    for (std::size_t i = 0; i < drawnVertices.size(); ++i) drawnVertices[i].y = altitudes[i];
    drawnVertices = SplitLongSegments(drawnVertices);
    altitudes.clear();
    for (const Vector3& vertex : drawnVertices) altitudes.push_back(vertex.y);
  }
  renderer.SetVertices(std::move(drawnVertices));
  // Must come before the labels: RelativeToVerticesLabelController looks for this component once,
  // in its Init, and would otherwise miss later changes of the heights.
  lineObject.Add<OnSurfaceLine>().Init(renderer, std::move(altitudes), HeightReferenceFor(isHeightAbsolute));

  constexpr float PROJECTION_OFFSET = 0.06f;  // metres above the ground
  const auto* lineData = dynamic_cast<const LineDataViewModel*>(placemark->ObjectTypeData.get());
  const auto groundMark = CreateLineProjection(*placemark, vertices, PROJECTION_OFFSET,
                                               lineData ? lineData->IsForwardDirection : std::nullopt);
  ConfigureInformationHelper(*container, lineObject, *groundMark, *placemark, isUnderground);
  lineObject.Add<ProjectionController>().ProjectionTubeObject = groundMark;
  if (HasLabel(*placemark))
    LineLabelBuilder::CreateLabels(*placemark, *container, renderer, renderer.TopHeightAboveLine(), Scene());
  return {container, groundMark};
}

LoadedPlacemarkParts LineObjectLoader::RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) {
  constexpr double DEFAULT_WIDTH = 0.1;  // metres
  const auto* lineData = dynamic_cast<const PlainLineDataViewModel*>(placemark->ObjectTypeData.get());
  if (!lineData)
    throw std::invalid_argument("Object type data should be 'PlainLineDataViewModel' configuration for placemark '" +
                                placemark->Id + "'");
  const std::vector<Vector3> vertices = VerticesOf(*placemark, origin, "Invalid geometry for the line.");
  const auto container = SceneObject::Create(FormPlacemarkName(*placemark));
  auto& renderer = SceneObject::Create(placemark->Id, &*container)->Add<PlainLineRenderer>();
  // The renderer takes half the width: a missing width gives 0.05, and -0.4 gives 0.2, as the sign
  // is ignored.
  renderer.Init(static_cast<float>(lineData->Height.value_or(0)),
                static_cast<float>(std::abs(lineData->Width.value_or(DEFAULT_WIDTH) * 0.5)));
  return AddLineMeshAndMark(container, renderer, placemark, vertices);
}

// A diameter of 0.5 gives 0.25. A missing, zero or negative one gives the default, which is
// already a radius and is not halved.
float PipeObjectLoader::CalculateRadius(const PipeLineDataViewModel& pipe) {
  constexpr float DEFAULT_RADIUS = 0.1f;
  return pipe.Diameter.value_or(0) > 0 ? static_cast<float>(*pipe.Diameter * 0.5) : DEFAULT_RADIUS;
}

LoadedPlacemarkParts PipeObjectLoader::RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) {
  constexpr int PIPE_SIDES = 12;
  // Tested before the cast below, so that a plain line doesn't need pipe data.
  if (placemark->ObjectTypeData && placemark->ObjectTypeData->IsLineOfType(LineSubtype::Line))
    return _lineLoader.Load(placemark, origin);
  const auto* pipeData = dynamic_cast<const PipeLineDataViewModel*>(placemark->ObjectTypeData.get());
  if (!pipeData)
    throw std::invalid_argument("Object type data should be 'PipeDataViewModel' configuration for placemark '" +
                                placemark->Id + "'");
  const std::vector<Vector3> vertices = VerticesOf(*placemark, origin, "Invalid geometry for the pipe.");
  const std::string name = FormPlacemarkName(*placemark);
  const auto container = SceneObject::Create(name);
  auto& renderer = SceneObject::Create(name, &*container)->Add<TubeRenderer>();
  // Both values are set before AddLineMeshAndMark hands over the vertices and asks the renderer
  // for its top height.
  renderer.Radius = CalculateRadius(*pipeData);
  renderer.CrossSegments = PIPE_SIDES;
  const LoadedPlacemarkParts parts = AddLineMeshAndMark(container, renderer, placemark, vertices);
  if (HasAltitude(*placemark)) container->Add<TubeTooltipController>().Init(renderer.Object(), *parts.Projection);
  return parts;
}

void UnknownLoader::ValidateObjectType(const PlacemarkBaseDataViewModel& placemark) const {
  // A point with this subtype skips the base class's check of the type; other records still go
  // through it.
  const bool isPointOfUnknownType =
      placemark.ObjectTypeData && placemark.ObjectTypeData->IsPointOfType(PointSubtype::Unknown);
  if (!isPointOfUnknownType) PlacemarkLoader::ValidateObjectType(placemark);
}

// Lines and areas ask the loader that will build them, so both give the same answer. A point in
// absolute mode with an altitude of zero counts as relative, so its ball is placed with the height
// reference for relative heights.
bool UnknownLoader::IsAbsoluteElevation(const PlacemarkBaseDataViewModel& placemark) const {
  if (placemark.IsLine()) return _lineLoader.IsAbsoluteElevation(placemark);
  if (placemark.IsArea()) return _areaLoader.IsAbsoluteElevation(placemark);
  return placemark.AltitudeMode == AltitudeMode::Absolute &&
         !IsZeroAltitude(ShownHeight(placemark, *placemark.GetPointGeometry().at(0)));
}

LoadedPlacemarkParts UnknownLoader::RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) {
  if (placemark->IsLine()) {
    // The caller's record itself is changed and stays a line after loading. Its earlier type data
    // is replaced, as PipeObjectLoader accepts only pipe or plain line data. The diameter of 0.1
    // gives a radius of 0.05, thinner than the default.
    const auto pipeData = std::make_shared<PipeLineDataViewModel>();
    pipeData->Diameter = 0.1;
    placemark->ObjectType = ObjectType::Line;
    placemark->ObjectTypeData = pipeData;
    return _lineLoader.Load(placemark, origin);
  }
  if (placemark->IsArea()) {
    placemark->ObjectType = ObjectType::Area;
    // Unlike for lines, existing data is kept here.
    if (!placemark->ObjectTypeData) placemark->ObjectTypeData = std::make_shared<AreaDataViewModel>();
    return _areaLoader.Load(placemark, origin, true);
  }

  const auto point = placemark->GetPointGeometry().at(0);
  const double altitude = ShownHeight(*placemark, *point);
  const Vector3 position = GetWorldCoordinatesFromGeodetic({point->Latitude, point->Longitude, altitude}, origin);
  const bool isHeightAbsolute = IsAbsoluteElevation(*placemark);
  const auto container = SceneObject::Create("Container");
  const auto ball =
      CreateFallbackBall(*placemark, *container, position, altitude, HeightReferenceFor(isHeightAbsolute));
  Log().LogInfoFormat("Load unknown placemarkViewModel with id {0}, external id {1}, coordinates {2} {3}, {4} {5} {6}",
                      placemark->Id, placemark->ExternalId, placemark->Latitude, placemark->Longitude,
                      ball->Position().x, ball->Position().y, ball->Position().z);

  // Measured before AddLabel, so that the label cannot affect the bounds. The lowest point
  // decides, not the centre of the ball.
  const bool isUnderground = IsUnderground(GetObjectBounds(*container).Minimum, isHeightAbsolute);
  const auto groundMark = CreatePointProjection(*placemark, position);
  ConfigureInformationHelper(*container, *ball, *groundMark, *placemark, isUnderground);
  AddLabel(*placemark, *container, *ball, altitude, HeightReferenceFor(isHeightAbsolute));
  return {container, groundMark};
}

}  // namespace plom
