/*
 * Measures how far the drawn placemarks, their labels and their shown depths are from what a
 * simulated walk says they should be. Positions exist in two frames: the street (metres east, up
 * and north of the site's origin) and the scene's world. TrueSceneTransform links them through the
 * camera, whose pose is known in both. SceneComparison takes a snapshot of this link and of the
 * user's position, so a new one is made for each measurement. MeasureMisplacements collects the
 * errors as vectors, while FindWrongObjectInfo stops at the first wrong depth or underground
 * state. The script commands turn such results into errors of the script's line.
 */
#include "Truth.h"

#include "Camera.h"
#include "DemoSite.h"
#include "EngineLog.h"
#include "GpsUtils.h"
#include "ICursorState.h"
#include "IDepthIndicator.h"
#include "LabelControllers.h"
#include "Localisation.h"
#include "PlacemarkBubble.h"
#include "PlacemarkInformationHUDController.h"
#include "PlacemarkLoader.h"
#include "PlacemarksManager.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Text.h"
#include "VectorExtensions.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

constexpr float COMPARISON_RADIUS = 10;       // metres. Objects farther from the user are not compared
constexpr float COMPARISON_STEP_METRES = 1;   // between two compared positions of a line
constexpr float SAME_POSITION_METRES = 0.1f;  // horizontal distance up to which positions count as the same
constexpr float MIN_HEIGHT_ERROR = 0.35f;     // metres. Smaller differences between shown and true height are ignored

// Projects the position onto each segment, limits the result to the segment's ends and keeps the
// closest one. The list must not be empty, and a single point is returned as it is. Example: for a
// segment from (0, 0, 0) to (4, 0, 0) and the position (6, 0, 3), the ratio 24 / 16 = 1.5 is
// limited to 1, which gives (4, 0, 0).
Vector3 NearestPointOn(const std::vector<Vector3>& linePoints, const Vector3& position) {
  Vector3 nearestPoint = linePoints.front();
  for (std::size_t i = 1; i < linePoints.size(); ++i) {
    const Vector3 segmentStart = linePoints[i - 1], segment = linePoints[i] - segmentStart;
    const float squaredLength = glm::dot(segment, segment);
    // Two equal neighbouring points have no direction and would cause a division by zero, so the
    // segment's start is used.
    const float ratioAlongSegment =
        squaredLength > 0 ? std::clamp(glm::dot(position - segmentStart, segment) / squaredLength, 0.0f, 1.0f) : 0;
    const Vector3 nearestOnSegment = segmentStart + segment * ratioAlongSegment;
    if (glm::distance(nearestOnSegment, position) < glm::distance(nearestPoint, position))
      nearestPoint = nearestOnSegment;
  }
  return nearestPoint;
}

// Returns metres east and north of the site's origin. The height is above this origin if the altitude is absolute, else
// above the ground.
Vector3 ToStreetPosition(const SimulatedWalk& walk, const GeoCoordinate& point, bool isAltitudeAbsolute) {
  const GeoCoordinate& siteOrigin = walk.SiteOrigin();
  // A height above the ground can't be converted as an altitude. The origin's altitude takes its
  // place here, so that east and north are still right, and Up is then replaced with the height
  // itself. Example: the height -1.5 gives y = -1.5 wherever the point lies.
  const Enu offsetFromOrigin = GpsUtils::GeodeticToEnu(point.Latitude, point.Longitude,
                                                       isAltitudeAbsolute ? point.Altitude : siteOrigin.Altitude,
                                                       siteOrigin.Latitude, siteOrigin.Longitude, siteOrigin.Altitude);
  return Vector3(offsetFromOrigin.East, isAltitudeAbsolute ? offsetFromOrigin.Up : point.Altitude,
                 offsetFromOrigin.North);
}

const DemoSite& DescriptionOfDemoSite() {
  // Loaded at the first call and kept until the program ends, so pointers to its placemarks stay
  // valid between measurements.
  static const DemoSite demoSite(DemoSite::DemoDescriptionPath());
  return demoSite;
}

// Returns a line's points as they are, but closes the outline of an area by repeating its first
// vertex: A, B, C becomes A, B, C, A. Without this, the edge from C to A would not be compared.
// Other geometries, and records without one, give an empty list.
std::vector<PointGeometry> VerticesOf(const PlacemarkDataViewModel& record) {
  if (const auto* lineGeometry = dynamic_cast<const LineGeometry*>(record.Geometry.get())) return lineGeometry->Points;
  const auto* areaGeometry = dynamic_cast<const PolygonGeometry*>(record.Geometry.get());
  if (!areaGeometry) return {};
  std::vector<PointGeometry> vertices = areaGeometry->Points;
  vertices.push_back(vertices.front());
  return vertices;
}

// Returns the height above the ground of objects that ignore their record's height, or std::nullopt for all others.
std::optional<double> FixedHeight(const PlacemarkDataViewModel& point) {
  constexpr double CUSTOM_POINT_HEIGHT = -2;  // metres
  // Tested before the type data, because a model stands on the ground even if its record has no
  // such data.
  if (point.ObjectType == ObjectType::Model3D) return 0;
  if (!point.ObjectTypeData || point.ObjectType != ObjectType::Point) return {};
  if (point.ObjectTypeData->IsPointOfType(PointSubtype::Manhole)) return 0;
  if (point.ObjectTypeData->IsPointOfType(PointSubtype::Custom)) return CUSTOM_POINT_HEIGHT;
  return {};
}

// Compares placemarks with the truth at one moment. The camera's pose, the user's position and the
// surface mode are read once in the constructor, so an instance must not be used after the camera
// or the walk has moved on.
class SceneComparison {
 public:
  explicit SceneComparison(const SimulatedWalk& walk)
      : _walk(walk),
        _transform(walk),
        _userPosition(walk.CurrentPose().Position),
        _isSurfaceFlat(SingletonOf<ISceneManager>().IsSurfaceFlat()) {}

  // Adds one error for a point and one for each near position along a line or area. It goes
  // through the true positions and looks for the nearest drawn place, not the other way round, so
  // a line that is drawn too short shows an error at its missing end. Labels are checked first,
  // because they are compared even if neither the object nor its ground mark is active.
  void AddPlacemarkErrors(const PlacemarkRef& placemark, std::vector<Misplacement>& misplacements) const {
    AddLabelErrors(placemark, misplacements);
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    // While an object is hidden, its mark on the ground is compared instead.
    const bool isGroundMarkShown = !placemark.Placemark().IsActive();
    const SceneObject& shownObject = isGroundMarkShown ? *placemark.PlacemarkProjection : placemark.Placemark();
    if (!shownObject.IsActive()) return;
    const auto addErrorAt = [&](const TruePosition& truePosition, const std::vector<Vector3>& drawnPoints) {
      if (!IsNearUser(truePosition.Position)) return;
      const Vector3 trueWorldPosition = _transform.WorldPositionOf(truePosition.Position);
      // The nearest place is searched in world coordinates, then the difference is turned into
      // street axes. It may lie between two drawn vertices: if a line is drawn with vertices at 0
      // m and 5 m, the true position at 1 m has an error of 0, not of 1 m.
      misplacements.push_back(
          {record.ValidateHeaderText() + " (" + record.Id + ")",
           _transform.ToStreetVector(NearestPointOn(drawnPoints, trueWorldPosition) - trueWorldPosition),
           truePosition.IsAltitudeAbsolute});
    };
    const auto* vertexRenderer = shownObject.Get<VertexRenderer>();
    // Without vertices there is only the object's own position to compare, so the list of drawn
    // points has one element.
    if (!vertexRenderer) return addErrorAt(TruePositionOfPoint(placemark, isGroundMarkShown), {shownObject.Position()});
    std::vector<Vector3> drawnVertices;
    // The vertices are relative to their object, but the true positions are converted to world
    // coordinates.
    for (const Vector3& vertex : vertexRenderer->Vertices()) drawnVertices.push_back(shownObject.ToWorld(vertex));
    // NearestPointOn reads the first point, so it must not get an empty list.
    if (!drawnVertices.empty())
      for (const TruePosition& truePosition : TrueOutlineOf(placemark, isGroundMarkShown))
        addErrorAt(truePosition, drawnVertices);
  }

  // Checks a placemark that has at least one recorded vertex near the user. The depth of a line
  // comes first, then the depth of a manhole, and for the others whether the highest recorded
  // point fits the underground state. An empty text means that no error was found or that there
  // was nothing to check.
  std::string FindWrongPlacemarkInfo(const PlacemarkRef& placemark) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const auto* pointGeometry = dynamic_cast<const PointGeometry*>(record.Geometry.get());
    const auto* pointData = dynamic_cast<const PointDataViewModel*>(record.ObjectTypeData.get());
    const std::vector<PointGeometry> vertices = pointGeometry ? std::vector{*pointGeometry} : VerticesOf(record);
    // Starts below every possible height. With 0 as the start, the top of a buried object would
    // come out as 0 instead of, say, -1.2.
    float recordedTopHeight = -std::numeric_limits<float>::infinity();  // metres above the ground
    bool isObjectNear = false;
    for (const PointGeometry& vertex : vertices) {
      const Vector3 vertexPosition =
          ToStreetPosition(_walk, {vertex.Latitude, vertex.Longitude, vertex.Altitude.value_or(0)},
                           record.AltitudeMode == AltitudeMode::Absolute);
      isObjectNear = isObjectNear || IsNearUser(vertexPosition);
      // Absolute heights are measured from the origin, so the height of the ground at the same
      // place is subtracted. Example: a vertex 3.2 m above the origin, where the ground is at 4.0
      // m, has the height -0.8.
      recordedTopHeight =
          std::max(recordedTopHeight, record.AltitudeMode == AltitudeMode::Absolute
                                          ? vertexPosition.y - _walk.WithHeightAboveOrigin(SkipY(vertexPosition)).y
                                          : vertexPosition.y);
    }
    if (!isObjectNear || (pointGeometry && !pointData)) return {};
    const std::string placemarkName = record.ValidateHeaderText() + " (" + record.Id + ")";
    if (const std::string errorText = FindWrongDepth(placemark, placemarkName); !errorText.empty()) return errorText;
    if (pointData && pointData->PointSubtype() == PointSubtype::Manhole) {
      if (!placemark.Placemark().IsActive()) return {};  // a manhole gets its depth when it becomes visible
      const auto* depthMarker = placemark.Placemark().GetInChildren<DepthMarker>(true);
      // The depth marker's position stands for the shown top of the manhole.
      const float shownTopHeight = SingletonOf<ISceneReferenceFrame>().HeightAboveGround(
          depthMarker->Object().Position(), *placemark.PlacemarkRoot);
      // Example: with a recorded height of -1.20 m, a marker at -1.00 m is accepted, since it is
      // 0.20 m off, but one at -0.80 m is reported, since it is 0.40 m off.
      return std::abs(shownTopHeight - recordedTopHeight) < MIN_HEIGHT_ERROR
                 ? ""
                 : Format("{0} is shown to reach {1:F2} m above the ground, not {2:F2} m", placemarkName,
                          shownTopHeight, recordedTopHeight);
    }
    // The height of the object's box is added to the recorded height to get its top. Example: an
    // object recorded at -1.0 m with a box of 1.5 m reaches 0.5 m above the ground, so it must not
    // count as underground. A missing or negative box height adds nothing.
    if (const auto* objectData = dynamic_cast<const ObjectPointDataViewModel*>(pointData))
      recordedTopHeight += static_cast<float>(std::max(objectData->BoundingBoxHeight.value_or(0), 0.0));
    // Close to the ground, either state is accepted: a top at -0.2 m may count as underground or
    // not, but one at -1 m must.
    if (std::abs(recordedTopHeight) < MIN_HEIGHT_ERROR || placemark.IsUnderground() == (recordedTopHeight < 0))
      return {};
    return Format("{0} reaches {1:F2} m above the ground, but counts as {2}", placemarkName, recordedTopHeight,
                  placemark.IsUnderground() ? "underground" : "above the ground");
  }

 private:
  // The height in Position is above the site's origin in both cases. The flag tells what the
  // height was derived from, and thus which ground FindWrongDepth has to subtract again.
  struct TruePosition {
    Vector3 Position{0};
    bool IsAltitudeAbsolute = false;
  };

  // Checks the shown depth of a pipe or cable, which is the depth of its top. Returns a description of the error, or
  // an empty text.
  std::string FindWrongDepth(const PlacemarkRef& placemark, const std::string& placemarkName) const {
    const auto* lineRenderer = placemark.Placemark().Get<AbstractLineRenderer>();
    // Hidden lines and records without an altitude have no shown depth to check, which is not an
    // error.
    if (!lineRenderer || !placemark.Placemark().IsActive() ||
        !PlacemarkLoader::HasAltitude(*placemark.PlacemarkViewModel))
      return {};
    for (const TruePosition& truePosition : TrueOutlineOf(placemark, false)) {
      if (!IsNearUser(truePosition.Position)) continue;
      // Subtracts the same ground that was added when the true position was made. Example: on a
      // flat scene, a height of -0.8 m with the user's ground at 2.0 m became 1.2 m. Only 2.0 m
      // leads back to -0.8 m, while real ground of 2.5 m at the pipe would give -1.3 m.
      const Vector3 horizontalPosition = SkipY(truePosition.Position),
                    groundPosition = truePosition.IsAltitudeAbsolute ? _walk.WithHeightAboveOrigin(horizontalPosition)
                                                                     : AddShownGroundHeight(horizontalPosition);
      // The outline follows the recorded line, but the shown depth is that of the top, so the
      // distance from line to top is added.
      const float trueTopHeight = truePosition.Position.y - groundPosition.y + lineRenderer->TopHeightAboveLine();
      const float shownTopHeight = SingletonOf<ISceneReferenceFrame>().HeightAboveGround(
          lineRenderer->FindLineTopNear(_transform.WorldPositionOf(truePosition.Position), true),
          *placemark.PlacemarkRoot);
      if (std::abs(shownTopHeight - trueTopHeight) >= MIN_HEIGHT_ERROR)
        return Format("the top of {0} is said to lie {1:F2} m above the ground, not {2:F2} m", placemarkName,
                      shownTopHeight, trueTopHeight);
    }
    return {};
  }

  // Gives both kinds of altitude the same reference, the site's origin, so that they can be
  // compared with drawn positions.
  TruePosition ToTruePosition(const GeoCoordinate& point, bool isAltitudeAbsolute) const {
    const Vector3 position = ToStreetPosition(_walk, point, isAltitudeAbsolute);
    return {isAltitudeAbsolute ? position : AddShownGroundHeight(position), isAltitudeAbsolute};
  }
  // Converts a position's height above the ground to a height above the origin. While the relief is hidden, the scene's
  // ground is flat, at the height of the user's feet.
  Vector3 AddShownGroundHeight(const Vector3& position) const {
    const Vector3 feetPosition(_userPosition.x, 0, _userPosition.z);
    // Example: the ground is 2 m above the origin at the user and 3 m at an object that is
    // recorded 1 m below the ground. On the flat scene the object belongs at 2 - 1 = 1 m, with the
    // relief at 3 - 1 = 2 m.
    return _isSurfaceFlat ? position + UP * _walk.WithHeightAboveOrigin(feetPosition).y
                          : _walk.WithHeightAboveOrigin(position);
  }

  bool IsNearUser(const Vector3& position) const {
    // Only the horizontal distance counts, so the depth of a pipe doesn't exclude it. Exactly 10 m
    // is still near.
    return glm::length(SkipY(position - _userPosition)) <= COMPARISON_RADIUS;
  }

  // Adds the errors of an object's labels. In the scene modes Projections and ProjectionsOnly, labels must be on the
  // ground, otherwise on their objects.
  void AddLabelErrors(const PlacemarkRef& placemark, std::vector<Misplacement>& misplacements) const {
    const SceneMode sceneMode = SingletonOf<ISceneManager>().GetCurrentProjectionsMode();
    const bool areLabelsOnGround = sceneMode == SceneMode::Projections || sceneMode == SceneMode::ProjectionsOnly;
    for (const auto* label : placemark.PlacemarkContainer->GetAllInChildren<AbstractLabelController>()) {
      const Vector3 labelPosition = label->VisibleParts().Position(),
                    streetPosition = _transform.StreetPositionOf(labelPosition);
      // A label has no recorded position of its own, so its drawn position decides whether it is
      // near.
      if (!IsNearUser(streetPosition)) continue;
      // On the ground, a label is compared with the ground at its own place, so only its height
      // can be wrong. Otherwise it is compared with its drawn object in world coordinates, and the
      // difference is then turned into street axes.
      const Vector3 labelError =
          areLabelsOnGround
              ? streetPosition - AddShownGroundHeight(SkipY(streetPosition))
              : _transform.ToStreetVector(labelPosition - ExpectedLabelPosition(placemark, labelPosition));
      misplacements.push_back({"the label of " + placemark.PlacemarkViewModel->ValidateHeaderText(), labelError,
                               !areLabelsOnGround && placemark.IsAbsoluteElevation});
    }
  }

  // Returns the right position for a label: on top of its object, as the object is drawn. The label of an area may be
  // anywhere inside the outline, so for areas this returns the label's own position.
  static Vector3 ExpectedLabelPosition(const PlacemarkRef& placemark, const Vector3& labelPosition) {
    // Uses the object as drawn instead of its true position. So an object's own error, which
    // AddPlacemarkErrors records separately, isn't counted again for its label.
    const SceneObject& placemarkObject = placemark.Placemark();
    const auto* vertexRenderer = placemarkObject.Get<VertexRenderer>();
    if (!vertexRenderer)
      return {placemarkObject.Position().x, GetObjectBounds(placemarkObject).Maximum.y, placemarkObject.Position().z};
    if (placemark.PlacemarkViewModel->IsArea()) return labelPosition;
    std::vector<Vector3> linePoints;
    for (const Vector3& vertex : vertexRenderer->Vertices()) linePoints.push_back(placemarkObject.ToWorld(vertex));
    const auto* tubeRenderer = placemarkObject.Get<TubeRenderer>();
    // A label may be anywhere along its line, so the place nearest to it is expected. Drawn
    // vertices run along the middle of a tube, hence the radius: with a middle at 1.0 m and a
    // radius of 0.15 m, the label belongs at 1.15 m.
    return NearestPointOn(linePoints, labelPosition) + UP * (tubeRenderer ? tubeRenderer->Radius : 0);
  }

  // Returns the true object from the demo site's description, because records may have less data. Null for an object
  // that the user has created: its own record is right.
  static const PlacemarkFullDataViewModel* ActualPlacemarkOf(const PlacemarkBaseDataViewModel& record) {
    const auto actualPlacemark = DescriptionOfDemoSite().ActualPlacemarks.find(record.Id);
    return actualPlacemark == DescriptionOfDemoSite().ActualPlacemarks.end() ? nullptr : actualPlacemark->second.get();
  }

  // Takes the height from the first source that applies: the fixed height of certain objects,
  // which is 0 for ground marks, then the demo site's description, then the record itself. East
  // and north come from the record in all cases.
  TruePosition TruePositionOfPoint(const PlacemarkRef& placemark, bool isOnGround) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const GeoCoordinate geoPosition(record.Latitude, record.Longitude);
    // The condition tests whether there is a height, not whether it differs from zero. Both
    // branches have the type std::optional<double>, so the 0 for ground marks is a height that is
    // present.
    if (const auto fixedHeight = isOnGround ? 0 : FixedHeight(record))
      return ToTruePosition({geoPosition.Latitude, geoPosition.Longitude, *fixedHeight}, false);
    const PlacemarkFullDataViewModel* actualPlacemark = ActualPlacemarkOf(record);
    // The described height holds only where the description has the point. If the record lies
    // elsewhere, its own altitude is used below.
    if (actualPlacemark && GpsUtils::GetDistance(geoPosition, {actualPlacemark->Latitude, actualPlacemark->Longitude}) <
                               SAME_POSITION_METRES)
      return ToTruePosition({geoPosition.Latitude, geoPosition.Longitude, actualPlacemark->Altitude.value_or(0)},
                            actualPlacemark->AltitudeMode == AltitudeMode::Absolute);
    const auto* pointGeometry = dynamic_cast<const PointGeometry*>(record.Geometry.get());
    const double altitude = record.GetAltitudeOrDefault(pointGeometry ? pointGeometry->Altitude : std::nullopt);
    return ToTruePosition({geoPosition.Latitude, geoPosition.Longitude, altitude}, placemark.IsAbsoluteElevation);
  }

  // Divides the record's outline into steps of at most 1 m and gives each position its true
  // height. The horizontal course is that of the record. The height comes from the description
  // where its line passes within 0.1 m, else from the record.
  std::vector<TruePosition> TrueOutlineOf(const PlacemarkRef& placemark, bool isOnGround) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const PlacemarkFullDataViewModel* actualPlacemark = ActualPlacemarkOf(record);
    const bool isAltitudeAbsolute = actualPlacemark && actualPlacemark->AltitudeMode == AltitudeMode::Absolute;
    std::vector<Vector3> actualLinePoints;
    if (actualPlacemark)
      for (const PointGeometry& vertex : VerticesOf(*actualPlacemark))
        actualLinePoints.push_back(ToStreetPosition(
            _walk, {vertex.Latitude, vertex.Longitude, vertex.Altitude.value_or(0)}, isAltitudeAbsolute));

    const std::vector<PointGeometry> vertices = VerticesOf(record);
    std::vector<TruePosition> outlinePositions;
    for (std::size_t i = 1; i < vertices.size(); ++i) {
      const PointGeometry &from = vertices[i - 1], &to = vertices[i];
      const double segmentMetres = GpsUtils::GetDistance(from.Latitude, from.Longitude, to.Latitude, to.Longitude);
      // Rounds up, so that no step is longer than 1 m: a segment of 3.4 m gets 4 steps of 0.85 m.
      // At least one step is needed, because a segment without length would otherwise cause a
      // division by zero.
      const int stepCount = std::max(1, static_cast<int>(std::ceil(segmentMetres / COMPARISON_STEP_METRES)));
      const double segmentStartAltitude = record.GetAltitudeOrDefault(from.Altitude),
                   segmentEndAltitude = record.GetAltitudeOrDefault(to.Altitude);
      // Each later segment starts where the previous one ended, so its step 0 is left out to avoid
      // comparing corners twice. Example: segments of 1.5 m and 2.5 m have 2 and 3 steps, which
      // gives 3 + 3 = 6 positions.
      for (int step = i == 1 ? 0 : 1; step <= stepCount; ++step) {
        const double ratioAlongSegment = static_cast<double>(step) / stepCount;
        const GeoCoordinate geoPosition(std::lerp(from.Latitude, to.Latitude, ratioAlongSegment),
                                        std::lerp(from.Longitude, to.Longitude, ratioAlongSegment),
                                        std::lerp(segmentStartAltitude, segmentEndAltitude, ratioAlongSegment));
        // The height is 0 here on purpose: only east and north are needed, and the branches below
        // add the height that applies.
        const Vector3 streetPosition = ToStreetPosition(_walk, {geoPosition.Latitude, geoPosition.Longitude, 0}, false);
        const auto actualHeight = LineHeightAt(actualLinePoints, streetPosition);
        if (isOnGround)
          outlinePositions.push_back({AddShownGroundHeight(streetPosition), false});
        else if (actualHeight)
          outlinePositions.push_back({isAltitudeAbsolute ? streetPosition + UP * *actualHeight
                                                         : AddShownGroundHeight(streetPosition + UP * *actualHeight),
                                      isAltitudeAbsolute});
        else
          outlinePositions.push_back(ToTruePosition(geoPosition, placemark.IsAbsoluteElevation));
      }
    }
    return outlinePositions;
  }

  // Returns the line's height at the place where it passes above or below this position. std::nullopt if the line
  // passes elsewhere.
  static std::optional<float> LineHeightAt(const std::vector<Vector3>& linePoints, const Vector3& position) {
    // Searches horizontally, but applies the ratio to the whole segment, which yields the height
    // in between. Example: on a segment from (0, -1, 0) to (10, -2, 0), the position (4, 0, 0.05)
    // has the ratio 0.4 and lies 0.05 m away, so the height is -1.4. The first segment that is
    // close enough wins, and a vertical one gives the height of its start.
    for (std::size_t i = 1; i < linePoints.size(); ++i) {
      const Vector3 segmentStart = linePoints[i - 1], segment = linePoints[i] - segmentStart,
                    horizontalSegment = SkipY(segment);
      const float squaredLength = glm::dot(horizontalSegment, horizontalSegment);
      const float ratioAlongSegment =
          squaredLength > 0
              ? std::clamp(glm::dot(SkipY(position - segmentStart), horizontalSegment) / squaredLength, 0.0f, 1.0f)
              : 0;
      const Vector3 nearestPoint = segmentStart + segment * ratioAlongSegment;
      if (glm::distance(SkipY(nearestPoint), SkipY(position)) < SAME_POSITION_METRES) return nearestPoint.y;
    }
    return {};
  }

  // Only a reference, so the walk must live longer than the comparison.
  const SimulatedWalk& _walk;
  TrueSceneTransform _transform;
  Vector3 _userPosition;
  bool _isSurfaceFlat;
};

}  // namespace

TrueSceneTransform::TrueSceneTransform(const SimulatedWalk& walk) {
  const TruePose truePose = walk.CurrentPose();
  _cameraPosition = MainCamera().Position();
  // The pose's height is above the ground, but street positions are measured from the site's
  // origin.
  _trueCameraPosition = walk.WithHeightAboveOrigin(truePose.Position);
  // The inverse first turns a street direction into the view of the true camera, and the scene
  // camera's rotation then turns it into the world. The order matters, because rotations can't be
  // swapped.
  _rotationToWorld = MainCamera().Rotation() * glm::inverse(truePose.Rotation());
}

Vector3 TrueSceneTransform::WorldPositionOf(const Vector3& position) const {
  // Keeps an object's offset from the camera. Example without rotation: with the true camera at
  // (10, 1.5, 0) and the scene's camera at (0, 0, 0), the street position (12, 0, 3) becomes (2,
  // -1.5, 3).
  return _cameraPosition + _rotationToWorld * (position - _trueCameraPosition);
}

float TrueSceneTransform::SceneHeadingError() const {
  const Vector3 sceneNorth = ToStreetVector(SingletonOf<ISceneReferenceFrame>().GetSceneRootGlobalRotation() * FORWARD);
  // With east as the first argument and north as the second, 0 is north and 90 is east, as on a
  // compass.
  return glm::degrees(std::atan2(sceneNorth.x, sceneNorth.z));
}

float TrueSceneTransform::CompassLetterError() const {
  constexpr float QUARTER_TURN = 90, FULL_TURN = 360;
  float largestError = 0, expectedHeading = 0;
  // The letters must be children in the order N, E, S, W, because each one is expected a quarter
  // turn after the previous one. The position is read from the first child of each letter's
  // object.
  for (const SceneObject* compassLetter : FindObject("/StaticObjects/WorldDirections")->Children()) {
    const Vector3 letterDirection = ToStreetVector(compassLetter->Child(0)->Position() - _cameraPosition);
    // Brings the difference into the range from -180 to 180. Example: atan2 returns -90 for a
    // letter in the west, where 270 is expected. The difference of -360 becomes 0.
    const float headingError =
        std::remainder(glm::degrees(std::atan2(letterDirection.x, letterDirection.z)) - expectedHeading, FULL_TURN);
    if (std::abs(headingError) > std::abs(largestError)) largestError = headingError;
    expectedHeading += QUARTER_TURN;
  }
  return largestError;
}

std::string Misplacement::Text() const {
  // The vector is stored as east, up, north, but the text names the height last. Example: (0.3,
  // 0.4, 0) reads 0.50 m off: 0.30 m east, 0.00 m north, 0.40 m up.
  return Format("{0} stands {1:F2} m off: {2:F2} m east, {3:F2} m north, {4:F2} m up", Name, ErrorMetres(), Error.x,
                Error.z, Error.y);
}

Vector3 RecordedPosition(const SimulatedWalk& walk, const PlacemarkBaseDataViewModel& point) {
  const bool isAltitudeAbsolute = point.AltitudeMode == AltitudeMode::Absolute;
  const Vector3 position =
      ToStreetPosition(walk, {point.Latitude, point.Longitude, point.Altitude.value_or(0)}, isAltitudeAbsolute);
  // Uses the street's real ground at the point, even while the scene shows a flat surface.
  return isAltitudeAbsolute ? position : walk.WithHeightAboveOrigin(position);
}

std::vector<Misplacement> MeasureMisplacements(const SimulatedWalk& walk) {
  const SceneComparison sceneComparison(walk);
  std::vector<Misplacement> misplacements;
  for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    sceneComparison.AddPlacemarkErrors(*placemark, misplacements);
  return misplacements;
}

std::string FindWrongObjectInfo(const SimulatedWalk& walk) {
  const SceneComparison sceneComparison(walk);
  for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    if (const std::string errorText = sceneComparison.FindWrongPlacemarkInfo(*placemark); !errorText.empty())
      return errorText;
  return {};
}

ScriptCommand ExpectTruthCommand() {
  return {"expect-truth METRES", [](SimulatedPhone& phone, const FileLine& line) {
            const std::vector<Misplacement> misplacements = MeasureMisplacements(*phone.Walk);
            // Must come before the search for the maximum, whose result can't be dereferenced for
            // an empty list. It also keeps the command from succeeding when nothing was compared.
            if (misplacements.empty()) line.ThrowError("there is no object within 10 m of the user.");
            const Misplacement& largestMisplacement =
                *std::ranges::max_element(misplacements, {}, &Misplacement::ErrorMetres);
            if (largestMisplacement.ErrorMetres() > line.NumberArgument(0, "metres"))
              line.ThrowError(largestMisplacement.Text() + ".");
            WriteLog(LogKind::Info,
                     Format("{0} positions compared with the truth. The largest error: ", misplacements.size()) +
                         largestMisplacement.Text());
          }};
}

ScriptCommand ExpectDepthCommand() {
  return {"expect-depth \"name\" METRES", [](SimulatedPhone&, const FileLine& line) {
            const std::string& expectedName = line.Text(0, "a name");
            const Ref<SceneObject> cursorObject = SingletonOf<ICursorState>().HitObject();
            const PlacemarkController* placemark = cursorObject ? PlacemarkOf(cursorObject.Get()) : nullptr;
            const std::string titleAtCursor =
                placemark ? placemark->PlacemarkViewModel->ValidateHeaderText() : "nothing";
            // The title is compared first, so that a depth shown for a different object can't
            // satisfy the command.
            if (titleAtCursor != expectedName) line.ThrowError("the cursor is on " + titleAtCursor + ".");
            const auto infoControllers = FindComponents<PlacemarkInfoController>();
            if (infoControllers.empty() || infoControllers.front()->DepthValue->Text().empty())
              line.ThrowError("no depth is shown.");
            const std::string& depthText = infoControllers.front()->DepthValue->Text();
            // The label beside the number tells the direction, so the sign is taken from it: 1.25
            // m becomes 1.25 with the label for objects below the ground and -1.25 with another.
            const bool isBelowGround =
                infoControllers.front()->DepthLabel->Text() == Localise("PlacemarkInformation/depth_negative_value");
            // A text that can't be read as a number becomes NAN, which the comparison below
            // rejects.
            const double depthMetres =
                ParseDouble(depthText.substr(0, depthText.find('m'))).value_or(NAN) * (isBelowGround ? 1 : -1);
            // The small addition absorbs rounding: 1.3 - 1.2 is slightly more than 0.1 in binary
            // numbers, but has to pass.
            constexpr double TOLERANCE = 0.1 + 1e-6;
            // Written as a negated comparison because each comparison with NAN is false. With a
            // plain > instead, an unreadable depth would pass.
            if (!(std::abs(depthMetres - line.NumberArgument(1, "metres")) <= TOLERANCE))
              line.ThrowError("the display shows about " + expectedName + ": " +
                              infoControllers.front()->DepthLabel->Text() + " " + depthText + ".");
          }};
}

}  // namespace plom
