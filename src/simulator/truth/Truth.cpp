#include "Truth.h"

#include "Camera.h"
#include "EngineLog.h"
#include "GpsUtils.h"
#include "ICursorState.h"
#include "Localisation.h"
#include "PlacemarkBubble.h"
#include "PlacemarkInformationHUDController.h"
#include "PlacemarksManager.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Text.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

constexpr float REACH = 10;  // metres about the user
constexpr float STEP = 1;    // metres between two places of a line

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

class Comparison {
 public:
  explicit Comparison(const SimulatedWalk& walk)
      : _walk(walk), _sight(walk), _user(walk.Now().Position), _isFlat(SingletonOf<ISceneManager>().IsSurfaceFlat()) {}

  void Add(const PlacemarkRef& placemark, std::vector<Misplacement>& found) const {
    const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
    const bool isMark = !placemark.Placemark().IsActive();  // on the ground, in place of a hidden body
    const SceneObject& shown = isMark ? *placemark.PlacemarkProjection : placemark.Placemark();
    if (!shown.IsActive()) return;
    const bool isAbsolute = placemark.IsAbsoluteElevation && !isMark;
    const auto* drawn = shown.Get<VertexRenderer>();
    const auto look = [&](const Vector3& place, const Vector3& stands, bool hasHeight) {
      if (glm::distance(Vector2(place.x, place.z), Vector2(_user.x, _user.z)) > REACH) return;
      Vector3 off = _sight.ToStreet(stands - _sight.WorldOf(place));
      if (!hasHeight) off.y = 0;
      found.push_back({record.ValidateHeaderText() + " (" + record.Id + ")", off, isAbsolute});
    };
    if (!drawn) return look(PlaceOf({record.Latitude, record.Longitude}, false), shown.Position(), false);
    std::vector<Vector3> line;
    for (const Vector3& vertex : drawn->Vertices()) line.push_back(shown.ToWorld(vertex));
    if (!line.empty())
      for (const Vector3& place : Outline(record, isAbsolute, isMark))
        look(place, NearestOn(line, _sight.WorldOf(place)), true);
  }

 private:
  Vector3 PlaceOf(const GeoCoordinate& point, bool isAbsolute) const {
    const Vector3 place = StreetPlace(_walk, point, isAbsolute);
    return isAbsolute ? place : OnGround(place);
  }
  // The scene shows a level ground where its relief is hidden: that at the user's feet.
  Vector3 OnGround(const Vector3& place) const {
    const Vector3 feet(_user.x, 0, _user.z);
    return _isFlat ? place + UP * _walk.OverOrigin(feet).y : _walk.OverOrigin(place);
  }

  std::vector<Vector3> Outline(const PlacemarkBaseDataViewModel& record, bool isAbsolute, bool isOnGround) const {
    std::vector<PointGeometry> corners;
    if (const auto* line = dynamic_cast<const LineGeometry*>(record.Geometry.get())) corners = line->Points;
    if (const auto* area = dynamic_cast<const PolygonGeometry*>(record.Geometry.get())) {
      corners = area->Points;
      corners.push_back(corners.front());
    }
    std::vector<Vector3> places;
    for (std::size_t i = 1; i < corners.size(); ++i) {
      const PointGeometry &from = corners[i - 1], &to = corners[i];
      const double metres = GpsUtils::GetDistance(from.Latitude, from.Longitude, to.Latitude, to.Longitude);
      const int steps = std::max(1, static_cast<int>(std::ceil(metres / STEP)));
      const double start = isOnGround ? 0 : record.GetAltitudeOrDefault(from.Altitude),
                   end = isOnGround ? 0 : record.GetAltitudeOrDefault(to.Altitude);
      for (int step = i == 1 ? 0 : 1; step <= steps; ++step) {
        const double share = static_cast<double>(step) / steps;
        places.push_back(PlaceOf({std::lerp(from.Latitude, to.Latitude, share),
                                  std::lerp(from.Longitude, to.Longitude, share), std::lerp(start, end, share)},
                                 isAbsolute));
      }
    }
    return places;
  }

  const SimulatedWalk& _walk;
  TrueSight _sight;
  Vector3 _user;
  bool _isFlat;
};

}  // namespace

TrueSight::TrueSight(const SimulatedWalk& walk) {
  const TruePose truth = walk.Now();
  _eye = MainCamera().Position();
  _trueEye = walk.OverOrigin(truth.Position);
  _toWorld = MainCamera().Rotation() * glm::inverse(truth.Rotation());
}

Vector3 TrueSight::WorldOf(const Vector3& place) const { return _eye + _toWorld * (place - _trueEye); }

float TrueSight::DegreesOff() const {
  const Vector3 north = ToStreet(SingletonOf<ISceneFrame>().GetSceneRootGlobalRotation() * FORWARD);
  return glm::degrees(std::atan2(north.x, north.z));
}

std::string Misplacement::Text() const {
  return Format("{0} stands {1:F2} m off: {2:F2} m east, {3:F2} m north, {4:F2} m up", Name, Metres(), Off.x, Off.z,
                Off.y);
}

Vector3 RecordedPlace(const SimulatedWalk& walk, const PlacemarkBaseDataViewModel& point) {
  const bool isAbsolute = point.AltitudeMode == AltitudeMode::Absolute;
  const Vector3 place = StreetPlace(walk, {point.Latitude, point.Longitude, point.Altitude.value_or(0)}, isAbsolute);
  return isAbsolute ? place : walk.OverOrigin(place);
}

std::vector<Misplacement> CompareWithTruth(const SimulatedWalk& walk) {
  const Comparison comparison(walk);
  std::vector<Misplacement> found;
  for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
    comparison.Add(*placemark, found);
  return found;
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
