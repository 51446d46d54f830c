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

constexpr float REACH = 10;              // metres: objects farther from the user are not compared
constexpr float STEP_METRES = 1;         // between two compared positions of a line
constexpr float MAX_OFFSET = 0.1f;       // metres: positions with a smaller horizontal distance count as the same
constexpr float MIN_DIFFERENCE = 0.35f;  // metres: smaller differences between shown and true height are no error

Vector3 NearestOn(const std::vector<Vector3>& line, const Vector3& position) {
  Vector3 nearest = line.front();
  for (std::size_t i = 1; i < line.size(); ++i) {
    const Vector3 start = line[i - 1], vector = line[i] - start;
    const float length = glm::dot(vector, vector);
    const float ratio = length > 0 ? std::clamp(glm::dot(position - start, vector) / length, 0.0f, 1.0f) : 0;
    const Vector3 candidate = start + vector * ratio;
    if (glm::distance(candidate, position) < glm::distance(nearest, position)) nearest = candidate;
  }
  return nearest;
}

// Returns metres east and north of the site's origin. The height is above this origin if the altitude is absolute, else
// above the ground.
Vector3 ToStreetPosition(const SimulatedWalk& walk, const GeoCoordinate& point, bool isAbsolute) {
  const GeoCoordinate& site = walk.Site();
  const Enu offset =
      GpsUtils::GeodeticToEnu(point.Latitude, point.Longitude, isAbsolute ? point.Altitude : site.Altitude,
                              site.Latitude, site.Longitude, site.Altitude);
  return Vector3(offset.East, isAbsolute ? offset.Up : point.Altitude, offset.North);
}

const DemoSite& DescriptionOfDemoSite() {
  static const DemoSite site(DemoSite::DemoDescription());
  return site;
}

std::vector<PointGeometry> VerticesOf(const PlacemarkDataViewModel& record) {
  if (const auto* line = dynamic_cast<const LineGeometry*>(record.Geometry.get())) return line->Points;
  const auto* area = dynamic_cast<const PolygonGeometry*>(record.Geometry.get());
  if (!area) return {};
  std::vector<PointGeometry> vertices = area->Points;
  vertices.push_back(vertices.front());
  return vertices;
}

// Returns the height of objects that ignore their record's height: 0 on the ground, or a fixed depth below it.
std::optional<double> FixedHeight(const PlacemarkDataViewModel& point) {
  constexpr double CUSTOM_POINT_HEIGHT = -2;  // metres
  if (point.ObjectType == ObjectType::Model3D) return 0;
  if (!point.ObjectTypeData || point.ObjectType != ObjectType::Point) return {};
  if (point.ObjectTypeData->IsPointOfType(PointSubtype::Manhole)) return 0;
  if (point.ObjectTypeData->IsPointOfType(PointSubtype::Custom)) return CUSTOM_POINT_HEIGHT;
  return {};
}

class Comparison {
 public:
  explicit Comparison(const SimulatedWalk& walk)
      : _walk(walk),
        _transform(walk),
        _userPosition(walk.Now().Position),
        _isFlat(SingletonOf<ISceneManager>().IsSurfaceFlat()) {}

  void Add(const PlacemarkRef& placemark, std::vector<Misplacement>& errors) const {
    AddLabels(placemark, errors);
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const bool isMark = !placemark.Placemark().IsActive();  // hidden object: its mark on the ground is shown instead
    const SceneObject& shown = isMark ? *placemark.PlacemarkProjection : placemark.Placemark();
    if (!shown.IsActive()) return;
    const auto compare = [&](const TruePosition& position, const std::vector<Vector3>& drawnPoints) {
      if (!IsNear(position.Position)) return;
      const Vector3 world = _transform.WorldPositionOf(position.Position);
      errors.push_back({record.ValidateHeaderText() + " (" + record.Id + ")",
                        _transform.ToStreet(NearestOn(drawnPoints, world) - world), position.IsAbsolute});
    };
    const auto* drawn = shown.Get<VertexRenderer>();
    if (!drawn) return compare(PointOf(placemark, isMark), {shown.Position()});
    std::vector<Vector3> line;
    for (const Vector3& vertex : drawn->Vertices()) line.push_back(shown.ToWorld(vertex));
    if (!line.empty())
      for (const TruePosition& position : Outline(placemark, isMark)) compare(position, line);
  }

  std::string FindWrongStatement(const PlacemarkRef& placemark) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const auto* point = dynamic_cast<const PointGeometry*>(record.Geometry.get());
    const auto* data = dynamic_cast<const PointDataViewModel*>(record.ObjectTypeData.get());
    const std::vector<PointGeometry> vertices = point ? std::vector{*point} : VerticesOf(record);
    float topHeight = -std::numeric_limits<float>::infinity();  // metres above the ground
    bool isNear = false;
    for (const PointGeometry& vertex : vertices) {
      const Vector3 position = ToStreetPosition(_walk, {vertex.Latitude, vertex.Longitude, vertex.Altitude.value_or(0)},
                                                record.AltitudeMode == AltitudeMode::Absolute);
      isNear = isNear || IsNear(position);
      topHeight = std::max(topHeight, record.AltitudeMode == AltitudeMode::Absolute
                                          ? position.y - _walk.WithHeightAboveOrigin(SkipY(position)).y
                                          : position.y);
    }
    if (!isNear || (point && !data)) return {};
    const std::string name = record.ValidateHeaderText() + " (" + record.Id + ")";
    if (const std::string statement = FindWrongDepth(placemark, name); !statement.empty()) return statement;
    if (data && data->PointSubtype() == PointSubtype::Manhole) {
      if (!placemark.Placemark().IsActive()) return {};  // a manhole gets its depth when it becomes visible
      const auto* end = placemark.Placemark().GetInChildren<DepthMarker>(true);
      const float shownHeight =
          SingletonOf<ISceneReferenceFrame>().HeightAboveGround(end->Object().Position(), *placemark.PlacemarkRoot);
      return std::abs(shownHeight - topHeight) < MIN_DIFFERENCE
                 ? ""
                 : Format("{0} is shown to reach {1:F2} m above the ground, not {2:F2} m", name, shownHeight,
                          topHeight);
    }
    if (const auto* body = dynamic_cast<const ObjectPointDataViewModel*>(data))
      topHeight += static_cast<float>(std::max(body->BoundingBoxHeight.value_or(0), 0.0));
    if (std::abs(topHeight) < MIN_DIFFERENCE || placemark.IsUnderground() == (topHeight < 0)) return {};
    return Format("{0} reaches {1:F2} m above the ground, but counts as {2}", name, topHeight,
                  placemark.IsUnderground() ? "underground" : "above the ground");
  }

 private:
  struct TruePosition {
    Vector3 Position{0};
    bool IsAbsolute = false;
  };

  // The shown depth of a pipe or cable is that of its top.
  std::string FindWrongDepth(const PlacemarkRef& placemark, const std::string& name) const {
    const auto* line = placemark.Placemark().Get<AbstractLineRenderer>();
    if (!line || !placemark.Placemark().IsActive() || !PlacemarkLoader::HasAltitude(*placemark.PlacemarkViewModel))
      return {};
    for (const TruePosition& position : Outline(placemark, false)) {
      if (!IsNear(position.Position)) continue;
      const Vector3 horizontal = SkipY(position.Position),
                    ground = position.IsAbsolute ? _walk.WithHeightAboveOrigin(horizontal) : OnGround(horizontal);
      const float top = position.Position.y - ground.y + line->TopAboveLine();
      const float shownHeight = SingletonOf<ISceneReferenceFrame>().HeightAboveGround(
          line->TopNear(_transform.WorldPositionOf(position.Position), true), *placemark.PlacemarkRoot);
      if (std::abs(shownHeight - top) >= MIN_DIFFERENCE)
        return Format("the top of {0} is said to lie {1:F2} m above the ground, not {2:F2} m", name, shownHeight, top);
    }
    return {};
  }

  TruePosition TruePositionOf(const GeoCoordinate& point, bool isAbsolute) const {
    const Vector3 position = ToStreetPosition(_walk, point, isAbsolute);
    return {isAbsolute ? position : OnGround(position), isAbsolute};
  }
  // Converts a height above the ground to one above the origin. A hidden terrain counts as flat, at the user's feet.
  Vector3 OnGround(const Vector3& position) const {
    const Vector3 feet(_userPosition.x, 0, _userPosition.z);
    return _isFlat ? position + UP * _walk.WithHeightAboveOrigin(feet).y : _walk.WithHeightAboveOrigin(position);
  }

  bool IsNear(const Vector3& position) const { return glm::length(SkipY(position - _userPosition)) <= REACH; }

  // Compares the positions of labels. In modes with marks, labels must be on the ground, otherwise on their object. The
  // position of the object itself is compared elsewhere.
  void AddLabels(const PlacemarkRef& placemark, std::vector<Misplacement>& errors) const {
    const SceneMode mode = SingletonOf<ISceneManager>().GetCurrentProjectionsMode();
    const bool areOnGround = mode == SceneMode::Projections || mode == SceneMode::ProjectionsOnly;
    for (const auto* label : placemark.PlacemarkContainer->GetAllInChildren<AbstractLabelController>()) {
      const Vector3 labelPosition = label->VisibleParts().Position(),
                    position = _transform.StreetPositionOf(labelPosition);
      if (!IsNear(position)) continue;
      const Vector3 error = areOnGround ? position - OnGround(SkipY(position))
                                        : _transform.ToStreet(labelPosition - TopBelow(placemark, labelPosition));
      errors.push_back({"the label of " + placemark.PlacemarkViewModel->ValidateHeaderText(), error,
                        !areOnGround && placemark.IsAbsoluteElevation});
    }
  }

  // Returns the right position for a label: on top of its object, as the object is drawn. The label of an area may be
  // anywhere inside the outline, so for areas this returns the label's own position.
  static Vector3 TopBelow(const PlacemarkRef& placemark, const Vector3& labelPosition) {
    const SceneObject& object = placemark.Placemark();
    const auto* line = object.Get<VertexRenderer>();
    if (!line) return {object.Position().x, GetObjectBounds(object).Maximum.y, object.Position().z};
    if (placemark.PlacemarkViewModel->IsArea()) return labelPosition;
    std::vector<Vector3> linePoints;
    for (const Vector3& vertex : line->Vertices()) linePoints.push_back(object.ToWorld(vertex));
    const auto* pipe = object.Get<TubeRenderer>();
    return NearestOn(linePoints, labelPosition) + UP * (pipe ? pipe->Radius : 0);
  }

  // Returns the true object from the demo site's description, because records may have less data. Null for an object
  // that the user has created: its own record is right.
  static const PlacemarkFullDataViewModel* ActualPlacemarkOf(const PlacemarkBaseDataViewModel& record) {
    const auto actual = DescriptionOfDemoSite().ActualPlacemarks.find(record.Id);
    return actual == DescriptionOfDemoSite().ActualPlacemarks.end() ? nullptr : actual->second.get();
  }

  TruePosition PointOf(const PlacemarkRef& placemark, bool isOnGround) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const GeoCoordinate position(record.Latitude, record.Longitude);
    if (const auto height = isOnGround ? 0 : FixedHeight(record))
      return TruePositionOf({position.Latitude, position.Longitude, *height}, false);
    const PlacemarkFullDataViewModel* actual = ActualPlacemarkOf(record);
    if (actual && GpsUtils::GetDistance(position, {actual->Latitude, actual->Longitude}) < MAX_OFFSET)
      return TruePositionOf({position.Latitude, position.Longitude, actual->Altitude.value_or(0)},
                            actual->AltitudeMode == AltitudeMode::Absolute);
    const auto* point = dynamic_cast<const PointGeometry*>(record.Geometry.get());
    const double altitude = record.GetAltitudeOrDefault(point ? point->Altitude : std::nullopt);
    return TruePositionOf({position.Latitude, position.Longitude, altitude}, placemark.IsAbsoluteElevation);
  }

  std::vector<TruePosition> Outline(const PlacemarkRef& placemark, bool isOnGround) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const PlacemarkFullDataViewModel* actual = ActualPlacemarkOf(record);
    const bool isAbsolute = actual && actual->AltitudeMode == AltitudeMode::Absolute;
    std::vector<Vector3> actualPoints;
    if (actual)
      for (const PointGeometry& vertex : VerticesOf(*actual))
        actualPoints.push_back(
            ToStreetPosition(_walk, {vertex.Latitude, vertex.Longitude, vertex.Altitude.value_or(0)}, isAbsolute));

    const std::vector<PointGeometry> vertices = VerticesOf(record);
    std::vector<TruePosition> positions;
    for (std::size_t i = 1; i < vertices.size(); ++i) {
      const PointGeometry &from = vertices[i - 1], &to = vertices[i];
      const double metres = GpsUtils::GetDistance(from.Latitude, from.Longitude, to.Latitude, to.Longitude);
      const int steps = std::max(1, static_cast<int>(std::ceil(metres / STEP_METRES)));
      const double start = record.GetAltitudeOrDefault(from.Altitude), end = record.GetAltitudeOrDefault(to.Altitude);
      for (int step = i == 1 ? 0 : 1; step <= steps; ++step) {
        const double ratio = static_cast<double>(step) / steps;
        const GeoCoordinate point(std::lerp(from.Latitude, to.Latitude, ratio),
                                  std::lerp(from.Longitude, to.Longitude, ratio), std::lerp(start, end, ratio));
        const Vector3 horizontal = ToStreetPosition(_walk, {point.Latitude, point.Longitude, 0}, false);
        const auto height = HeightAt(actualPoints, horizontal);
        if (isOnGround)
          positions.push_back({OnGround(horizontal), false});
        else if (height)
          positions.push_back(
              {isAbsolute ? horizontal + UP * *height : OnGround(horizontal + UP * *height), isAbsolute});
        else
          positions.push_back(TruePositionOf(point, placemark.IsAbsoluteElevation));
      }
    }
    return positions;
  }

  // Returns the height of a line that passes over this position, or std::nullopt.
  static std::optional<float> HeightAt(const std::vector<Vector3>& line, const Vector3& position) {
    for (std::size_t i = 1; i < line.size(); ++i) {
      const Vector3 start = line[i - 1], vector = line[i] - start, horizontal = SkipY(vector);
      const float length = glm::dot(horizontal, horizontal);
      const float ratio =
          length > 0 ? std::clamp(glm::dot(SkipY(position - start), horizontal) / length, 0.0f, 1.0f) : 0;
      const Vector3 nearest = start + vector * ratio;
      if (glm::distance(SkipY(nearest), SkipY(position)) < MAX_OFFSET) return nearest.y;
    }
    return {};
  }

  const SimulatedWalk& _walk;
  TrueSceneTransform _transform;
  Vector3 _userPosition;
  bool _isFlat;
};

}  // namespace

TrueSceneTransform::TrueSceneTransform(const SimulatedWalk& walk) {
  const TruePose truePose = walk.Now();
  _cameraPosition = MainCamera().Position();
  _trueCameraPosition = walk.WithHeightAboveOrigin(truePose.Position);
  _rotationToWorld = MainCamera().Rotation() * glm::inverse(truePose.Rotation());
}

Vector3 TrueSceneTransform::WorldPositionOf(const Vector3& position) const {
  return _cameraPosition + _rotationToWorld * (position - _trueCameraPosition);
}

float TrueSceneTransform::SceneHeadingError() const {
  const Vector3 north = ToStreet(SingletonOf<ISceneReferenceFrame>().GetSceneRootGlobalRotation() * FORWARD);
  return glm::degrees(std::atan2(north.x, north.z));
}

float TrueSceneTransform::CompassLetterError() const {
  constexpr float QUARTER_TURN = 90, FULL_TURN = 360;
  float largestError = 0, expected = 0;
  for (const SceneObject* letter : FindObject("/StaticObjects/WorldDirections")->Children()) {
    const Vector3 vector = ToStreet(letter->Child(0)->Position() - _cameraPosition);
    const float error = std::remainder(glm::degrees(std::atan2(vector.x, vector.z)) - expected, FULL_TURN);
    if (std::abs(error) > std::abs(largestError)) largestError = error;
    expected += QUARTER_TURN;
  }
  return largestError;
}

std::string Misplacement::Text() const {
  return Format("{0} stands {1:F2} m off: {2:F2} m east, {3:F2} m north, {4:F2} m up", Name, Metres(), Error.x, Error.z,
                Error.y);
}

Vector3 RecordedPosition(const SimulatedWalk& walk, const PlacemarkBaseDataViewModel& point) {
  const bool isAbsolute = point.AltitudeMode == AltitudeMode::Absolute;
  const Vector3 position =
      ToStreetPosition(walk, {point.Latitude, point.Longitude, point.Altitude.value_or(0)}, isAbsolute);
  return isAbsolute ? position : walk.WithHeightAboveOrigin(position);
}

std::vector<Misplacement> CompareWithTruth(const SimulatedWalk& walk) {
  const Comparison comparison(walk);
  std::vector<Misplacement> errors;
  for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    comparison.Add(*placemark, errors);
  return errors;
}

std::string FindWrongStatement(const SimulatedWalk& walk) {
  const Comparison comparison(walk);
  for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    if (const std::string statement = comparison.FindWrongStatement(*placemark); !statement.empty()) return statement;
  return {};
}

ScriptCommand ExpectTruth() {
  return {"expect-truth METRES", [](SimulatedPhone& phone, const FileLine& line) {
            const std::vector<Misplacement> errors = CompareWithTruth(*phone.Walk);
            if (errors.empty()) line.Fail("there is no object within 10 m of the user.");
            const Misplacement& largest = *std::ranges::max_element(errors, {}, &Misplacement::Metres);
            if (largest.Metres() > line.Number(0, "metres")) line.Fail(largest.Text() + ".");
            WriteLog(
                LogKind::Info,
                Format("{0} positions compared with the truth. The largest error: ", errors.size()) + largest.Text());
          }};
}

ScriptCommand ExpectDepth() {
  return {
      "expect-depth \"name\" METRES", [](SimulatedPhone&, const FileLine& line) {
        const std::string& name = line.Text(0, "a name");
        const Ref<SceneObject> hit = SingletonOf<ICursorState>().HitObject();
        const PlacemarkController* placemark = hit ? PlacemarkOf(hit.Get()) : nullptr;
        const std::string title = placemark ? placemark->PlacemarkViewModel->ValidateHeaderText() : "nothing";
        if (title != name) line.Fail("the cursor is on " + title + ".");
        const auto shown = FindComponents<PlacemarkInfoController>();
        if (shown.empty() || shown.front()->DepthValue->Text().empty()) line.Fail("no depth is shown.");
        const std::string& text = shown.front()->DepthValue->Text();
        const bool isBelow = shown.front()->DepthLabel->Text() == Localise("PlacemarkInformation/depth_negative_value");
        const double metres = ParseDouble(text.substr(0, text.find('m'))).value_or(NAN) * (isBelow ? 1 : -1);
        constexpr double TOLERANCE = 0.1 + 1e-6;
        if (!(std::abs(metres - line.Number(1, "metres")) <= TOLERANCE))
          line.Fail("the display shows about " + name + ": " + shown.front()->DepthLabel->Text() + " " + text + ".");
      }};
}

}  // namespace plom
