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

constexpr float REACH = 10;         // metres about the user
constexpr float STEP = 1;           // metres between two places of a line
constexpr float SAME_PLACE = 0.1f;  // metres on the level
constexpr float CLEARLY = 0.35f;    // metres between what is said of a height and what is true

Vector3 NearestOn(const std::vector<Vector3>& line, const Vector3& place) {
  Vector3 nearest = line.front();
  for (std::size_t i = 1; i < line.size(); ++i) {
    const Vector3 start = line[i - 1], way = line[i] - start;
    const float length = glm::dot(way, way);
    const float share = length > 0 ? std::clamp(glm::dot(place - start, way) / length, 0.0f, 1.0f) : 0;
    const Vector3 candidate = start + way * share;
    if (glm::distance(candidate, place) < glm::distance(nearest, place)) nearest = candidate;
  }
  return nearest;
}

// Metres east and north of the site's origin; and above it, or above the ground, as the altitude is given.
Vector3 StreetPlace(const SimulatedWalk& walk, const GeoCoordinate& point, bool isAbsolute) {
  const GeoCoordinate& site = walk.Site();
  const Enu offset =
      GpsUtils::GeodeticToEnu(point.Latitude, point.Longitude, isAbsolute ? point.Altitude : site.Altitude,
                              site.Latitude, site.Longitude, site.Altitude);
  return Vector3(offset.East, isAbsolute ? offset.Up : point.Altitude, offset.North);
}

const DemoSite& SiteOfDemo() {
  static const DemoSite site(DemoSite::DemoDescription());
  return site;
}

std::vector<PointGeometry> CornersOf(const PlacemarkDataViewModel& record) {
  if (const auto* line = dynamic_cast<const LineGeometry*>(record.Geometry.get())) return line->Points;
  const auto* area = dynamic_cast<const PolygonGeometry*>(record.Geometry.get());
  if (!area) return {};
  std::vector<PointGeometry> corners = area->Points;
  corners.push_back(corners.front());
  return corners;
}

// What stands on the ground or hangs below it, whatever its record's height says.
std::optional<double> FixedHeight(const PlacemarkDataViewModel& point) {
  constexpr double LATERAL = -2;  // metres
  if (point.ObjectType == ObjectType::Model3D) return 0;
  if (!point.ObjectTypeData || point.ObjectType != ObjectType::Point) return {};
  if (point.ObjectTypeData->IsPointOfType(PointSubtype::Manhole)) return 0;
  if (point.ObjectTypeData->IsPointOfType(PointSubtype::Custom)) return LATERAL;
  return {};
}

class Comparison {
 public:
  explicit Comparison(const SimulatedWalk& walk)
      : _walk(walk), _sight(walk), _user(walk.Now().Position), _isFlat(SingletonOf<ISceneManager>().IsSurfaceFlat()) {}

  void Add(const PlacemarkRef& placemark, std::vector<Misplacement>& found) const {
    AddLabels(placemark, found);
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const bool isMark = !placemark.Placemark().IsActive();  // on the ground, in place of a hidden body
    const SceneObject& shown = isMark ? *placemark.PlacemarkProjection : placemark.Placemark();
    if (!shown.IsActive()) return;
    const auto look = [&](const Place& place, const std::vector<Vector3>& stands) {
      if (!IsNear(place.Position)) return;
      const Vector3 world = _sight.WorldOf(place.Position);
      found.push_back({record.ValidateHeaderText() + " (" + record.Id + ")",
                       _sight.ToStreet(NearestOn(stands, world) - world), place.IsAbsolute});
    };
    const auto* drawn = shown.Get<VertexRenderer>();
    if (!drawn) return look(PointOf(placemark, isMark), {shown.Position()});
    std::vector<Vector3> line;
    for (const Vector3& vertex : drawn->Vertices()) line.push_back(shown.ToWorld(vertex));
    if (!line.empty())
      for (const Place& place : Outline(placemark, isMark)) look(place, line);
  }

  std::string FalseWordOf(const PlacemarkRef& placemark) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const auto* point = dynamic_cast<const PointGeometry*>(record.Geometry.get());
    const auto* data = dynamic_cast<const PointDataViewModel*>(record.ObjectTypeData.get());
    const std::vector<PointGeometry> corners = point ? std::vector{*point} : CornersOf(record);
    float highest = -std::numeric_limits<float>::infinity();  // metres above the ground
    bool isNear = false;
    for (const PointGeometry& corner : corners) {
      const Vector3 place = StreetPlace(_walk, {corner.Latitude, corner.Longitude, corner.Altitude.value_or(0)},
                                        record.AltitudeMode == AltitudeMode::Absolute);
      isNear = isNear || IsNear(place);
      highest = std::max(highest, record.AltitudeMode == AltitudeMode::Absolute
                                      ? place.y - _walk.WithHeightAboveOrigin(SkipY(place)).y
                                      : place.y);
    }
    if (!isNear || (point && !data)) return {};
    const std::string name = record.ValidateHeaderText() + " (" + record.Id + ")";
    if (const std::string word = FalseDepthOf(placemark, name); !word.empty()) return word;
    if (data && data->PointSubtype() == PointSubtype::Manhole) {
      if (!placemark.Placemark().IsActive()) return {};  // it comes to its height when it is brought out
      const auto* end = placemark.Placemark().GetInChildren<DepthMarker>(true);
      const float told =
          SingletonOf<ISceneReferenceFrame>().HeightAboveGround(end->Object().Position(), *placemark.PlacemarkRoot);
      return std::abs(told - highest) < CLEARLY
                 ? ""
                 : Format("{0} is said to reach {1:F2} m up from the ground, not {2:F2} m", name, told, highest);
    }
    if (const auto* body = dynamic_cast<const ObjectPointDataViewModel*>(data))
      highest += static_cast<float>(std::max(body->BoundingBoxHeight.value_or(0), 0.0));
    if (std::abs(highest) < CLEARLY || placemark.IsUnderground() == (highest < 0)) return {};
    return Format("{0}, up to {1:F2} m above the ground, is taken to lie {2} it", name, highest,
                  placemark.IsUnderground() ? "under" : "on");
  }

 private:
  struct Place {
    Vector3 Position{0};
    bool IsAbsolute = false;
  };

  // A pipe or cable is said to be as deep as its top.
  std::string FalseDepthOf(const PlacemarkRef& placemark, const std::string& name) const {
    const auto* line = placemark.Placemark().Get<AbstractLineRenderer>();
    if (!line || !placemark.Placemark().IsActive() || !PlacemarkLoader::HasAltitude(*placemark.PlacemarkViewModel))
      return {};
    for (const Place& place : Outline(placemark, false)) {
      if (!IsNear(place.Position)) continue;
      const Vector3 level = SkipY(place.Position),
                    ground = place.IsAbsolute ? _walk.WithHeightAboveOrigin(level) : OnGround(level);
      const float top = place.Position.y - ground.y + line->TopAboveLine();
      const float told = SingletonOf<ISceneReferenceFrame>().HeightAboveGround(
          line->TopNear(_sight.WorldOf(place.Position), true), *placemark.PlacemarkRoot);
      if (std::abs(told - top) >= CLEARLY)
        return Format("the top of {0} is said to lie {1:F2} m above the ground, not {2:F2} m", name, told, top);
    }
    return {};
  }

  Place PlaceOf(const GeoCoordinate& point, bool isAbsolute) const {
    const Vector3 place = StreetPlace(_walk, point, isAbsolute);
    return {isAbsolute ? place : OnGround(place), isAbsolute};
  }
  // The scene shows a level ground where its relief is hidden: that at the user's feet.
  Vector3 OnGround(const Vector3& place) const {
    const Vector3 feet(_user.x, 0, _user.z);
    return _isFlat ? place + UP * _walk.WithHeightAboveOrigin(feet).y : _walk.WithHeightAboveOrigin(place);
  }

  bool IsNear(const Vector3& place) const { return glm::length(SkipY(place - _user)) <= REACH; }

  // While marks stand for objects they stand on the ground; else on what they name, whose own place is compared anyway.
  void AddLabels(const PlacemarkRef& placemark, std::vector<Misplacement>& found) const {
    const SceneMode mode = SingletonOf<ISceneManager>().GetCurrentProjectionsMode();
    const bool areOnGround = mode == SceneMode::Projections || mode == SceneMode::ProjectionsOnly;
    for (const auto* label : placemark.PlacemarkContainer->GetAllInChildren<AbstractLabelController>()) {
      const Vector3 foot = label->Look().Position(), place = _sight.PlaceOf(foot);
      if (!IsNear(place)) continue;
      const Vector3 off =
          areOnGround ? place - OnGround(SkipY(place)) : _sight.ToStreet(foot - TopBelow(placemark, foot));
      found.push_back({"the label of " + placemark.PlacemarkViewModel->ValidateHeaderText(), off,
                       !areOnGround && placemark.IsAbsoluteElevation});
    }
  }

  // Where a label stands on an object as it is drawn. Those of an area stand inside of its outline.
  static Vector3 TopBelow(const PlacemarkRef& placemark, const Vector3& foot) {
    const SceneObject& object = placemark.Placemark();
    const auto* line = object.Get<VertexRenderer>();
    if (!line) return {object.Position().x, GetObjectBounds(object).Maximum.y, object.Position().z};
    if (placemark.PlacemarkViewModel->IsArea()) return foot;
    std::vector<Vector3> course;
    for (const Vector3& vertex : line->Vertices()) course.push_back(object.ToWorld(vertex));
    const auto* pipe = object.Get<TubeRenderer>();
    return NearestOn(course, foot) + UP * (pipe ? pipe->Radius : 0);
  }

  // What the office has on record may tell less than the street. What the user has placed himself lies where he says.
  static const PlacemarkFullDataViewModel* BuiltOf(const PlacemarkBaseDataViewModel& record) {
    const auto built = SiteOfDemo().ActualPlacemarks.find(record.Id);
    return built == SiteOfDemo().ActualPlacemarks.end() ? nullptr : built->second.get();
  }

  Place PointOf(const PlacemarkRef& placemark, bool isOnGround) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const GeoCoordinate place(record.Latitude, record.Longitude);
    if (const auto height = isOnGround ? 0 : FixedHeight(record))
      return PlaceOf({place.Latitude, place.Longitude, *height}, false);
    const PlacemarkFullDataViewModel* built = BuiltOf(record);
    if (built && GpsUtils::GetDistance(place, {built->Latitude, built->Longitude}) < SAME_PLACE)
      return PlaceOf({place.Latitude, place.Longitude, built->Altitude.value_or(0)},
                     built->AltitudeMode == AltitudeMode::Absolute);
    const auto* point = dynamic_cast<const PointGeometry*>(record.Geometry.get());
    const double altitude = record.GetAltitudeOrDefault(point ? point->Altitude : std::nullopt);
    return PlaceOf({place.Latitude, place.Longitude, altitude}, placemark.IsAbsoluteElevation);
  }

  std::vector<Place> Outline(const PlacemarkRef& placemark, bool isOnGround) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const PlacemarkFullDataViewModel* built = BuiltOf(record);
    const bool isAbsolute = built && built->AltitudeMode == AltitudeMode::Absolute;
    std::vector<Vector3> street;
    if (built)
      for (const PointGeometry& corner : CornersOf(*built))
        street.push_back(
            StreetPlace(_walk, {corner.Latitude, corner.Longitude, corner.Altitude.value_or(0)}, isAbsolute));

    const std::vector<PointGeometry> corners = CornersOf(record);
    std::vector<Place> places;
    for (std::size_t i = 1; i < corners.size(); ++i) {
      const PointGeometry &from = corners[i - 1], &to = corners[i];
      const double metres = GpsUtils::GetDistance(from.Latitude, from.Longitude, to.Latitude, to.Longitude);
      const int steps = std::max(1, static_cast<int>(std::ceil(metres / STEP)));
      const double start = record.GetAltitudeOrDefault(from.Altitude), end = record.GetAltitudeOrDefault(to.Altitude);
      for (int step = i == 1 ? 0 : 1; step <= steps; ++step) {
        const double share = static_cast<double>(step) / steps;
        const GeoCoordinate point(std::lerp(from.Latitude, to.Latitude, share),
                                  std::lerp(from.Longitude, to.Longitude, share), std::lerp(start, end, share));
        const Vector3 level = StreetPlace(_walk, {point.Latitude, point.Longitude, 0}, false);
        const auto height = HeightAt(street, level);
        if (isOnGround)
          places.push_back({OnGround(level), false});
        else if (height)
          places.push_back({isAbsolute ? level + UP * *height : OnGround(level + UP * *height), isAbsolute});
        else
          places.push_back(PlaceOf(point, placemark.IsAbsoluteElevation));
      }
    }
    return places;
  }

  // Of a line that leads over the place, or none.
  static std::optional<float> HeightAt(const std::vector<Vector3>& line, const Vector3& place) {
    for (std::size_t i = 1; i < line.size(); ++i) {
      const Vector3 start = line[i - 1], way = line[i] - start, level = SkipY(way);
      const float length = glm::dot(level, level);
      const float share = length > 0 ? std::clamp(glm::dot(SkipY(place - start), level) / length, 0.0f, 1.0f) : 0;
      const Vector3 nearest = start + way * share;
      if (glm::distance(SkipY(nearest), SkipY(place)) < SAME_PLACE) return nearest.y;
    }
    return {};
  }

  const SimulatedWalk& _walk;
  TrueSceneTransform _sight;
  Vector3 _user;
  bool _isFlat;
};

}  // namespace

TrueSceneTransform::TrueSceneTransform(const SimulatedWalk& walk) {
  const TruePose truth = walk.Now();
  _eye = MainCamera().Position();
  _trueEye = walk.WithHeightAboveOrigin(truth.Position);
  _toWorld = MainCamera().Rotation() * glm::inverse(truth.Rotation());
}

Vector3 TrueSceneTransform::WorldOf(const Vector3& place) const { return _eye + _toWorld * (place - _trueEye); }

float TrueSceneTransform::SceneHeadingError() const {
  const Vector3 north = ToStreet(SingletonOf<ISceneReferenceFrame>().GetSceneRootGlobalRotation() * FORWARD);
  return glm::degrees(std::atan2(north.x, north.z));
}

float TrueSceneTransform::CompassLetterError() const {
  constexpr float QUARTER = 90, FULL_TURN = 360;
  float worst = 0, expected = 0;
  for (const SceneObject* letter : FindObject("/StaticObjects/WorldDirections")->Children()) {
    const Vector3 way = ToStreet(letter->Child(0)->Position() - _eye);
    const float off = std::remainder(glm::degrees(std::atan2(way.x, way.z)) - expected, FULL_TURN);
    if (std::abs(off) > std::abs(worst)) worst = off;
    expected += QUARTER;
  }
  return worst;
}

std::string Misplacement::Text() const {
  return Format("{0} stands {1:F2} m off: {2:F2} m east, {3:F2} m north, {4:F2} m up", Name, Metres(), Off.x, Off.z,
                Off.y);
}

Vector3 RecordedPlace(const SimulatedWalk& walk, const PlacemarkBaseDataViewModel& point) {
  const bool isAbsolute = point.AltitudeMode == AltitudeMode::Absolute;
  const Vector3 place = StreetPlace(walk, {point.Latitude, point.Longitude, point.Altitude.value_or(0)}, isAbsolute);
  return isAbsolute ? place : walk.WithHeightAboveOrigin(place);
}

std::vector<Misplacement> CompareWithTruth(const SimulatedWalk& walk) {
  const Comparison comparison(walk);
  std::vector<Misplacement> found;
  for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    comparison.Add(*placemark, found);
  return found;
}

std::string FindWrongStatement(const SimulatedWalk& walk) {
  const Comparison comparison(walk);
  for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    if (const std::string word = comparison.FalseWordOf(*placemark); !word.empty()) return word;
  return {};
}

ScriptCommand ExpectTruth() {
  return {"expect-truth METRES", [](SimulatedPhone& phone, const FileLine& line) {
            const std::vector<Misplacement> found = CompareWithTruth(*phone.Walk);
            if (found.empty()) line.Fail("nothing stands within 10 m of the user.");
            const Misplacement& worst = *std::ranges::max_element(found, {}, &Misplacement::Metres);
            if (worst.Metres() > line.Number(0, "metres")) line.Fail(worst.Text() + ".");
            WriteLog(LogKind::Info, Format("The truth: of {0} places, ", found.size()) + worst.Text() + " at most.");
          }};
}

ScriptCommand ExpectDepth() {
  return {"expect-depth \"name\" METRES", [](SimulatedPhone&, const FileLine& line) {
            const std::string& name = line.Text(0, "a name");
            const Ref<SceneObject> hit = SingletonOf<ICursorState>().HitObject();
            const PlacemarkController* seen = hit ? PlacemarkOf(hit.Get()) : nullptr;
            const std::string title = seen ? seen->PlacemarkViewModel->ValidateHeaderText() : "nothing";
            if (title != name) line.Fail("the cursor is on " + title + ".");
            const auto shown = FindComponents<PlacemarkInfoController>();
            if (shown.empty() || shown.front()->DepthValue->Text().empty()) line.Fail("no depth is shown.");
            const std::string& text = shown.front()->DepthValue->Text();
            const bool isBelow =
                shown.front()->DepthLabel->Text() == Localise("PlacemarkInformation/depth_negative_value");
            const double metres = ParseDouble(text.substr(0, text.find('m'))).value_or(NAN) * (isBelow ? 1 : -1);
            constexpr double TOLERANCE = 0.1 + 1e-6;
            if (!(std::abs(metres - line.Number(1, "metres")) <= TOLERANCE))
              line.Fail("the display tells of " + name + ": " + shown.front()->DepthLabel->Text() + " " + text + ".");
          }};
}

}  // namespace plom
