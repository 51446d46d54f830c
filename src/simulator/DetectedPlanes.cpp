#include "DetectedPlanes.h"

#include "Clock.h"
#include "Placement.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr float DETECTION_RANGE = 5;  // metres from the phone
constexpr float PATCH_SIZE = 2;       // metres
constexpr float PATCH_OFFSET = 0.3f;  // metres. Shifts all patches, so that their borders are not at whole metres

int PatchIndexAt(float coordinate) { return static_cast<int>(std::floor((coordinate - PATCH_OFFSET) / PATCH_SIZE)); }
float PatchCentre(int patchIndex) { return (static_cast<float>(patchIndex) + 0.5f) * PATCH_SIZE + PATCH_OFFSET; }

Vector2 HalfSizeOf(const ArPlane& plane) { return plane.Boundary.front(); }

}  // namespace

DetectedPlanes::DetectedPlanes(const Scenario& scenario) {
  if (const FileLine* floorsLine = scenario.FindLastLine("floors"))
    _maxHeightError = static_cast<float>(floorsLine->NumberArgument(0, "metres by which they are uneven"));
  for (const char* command : {"house", "table", "hedge", "trench"})
    for (const FileLine& line : scenario.FindLines(command)) {
      const auto readNumber = [&](std::size_t i, const char* meaning) {
        return static_cast<float>(line.NumberArgument(i, meaning));
      };
      const Vector3 southWestCorner(readNumber(0, "metres east"), 0, readNumber(1, "metres north"));
      const Vector3 objectSize(readNumber(2, "a width"), readNumber(4, "a height or a depth"),
                               readNumber(3, "a depth"));
      const Vector3 objectCentre = southWestCorner + objectSize / 2.0f;
      if (line.Command() != "house") {
        const float surfaceHeight = line.Command() == "trench" ? -objectSize.y : objectSize.y;
        AddObjectPlane(ArPlaneAlignment::HorizontalUp, {objectCentre.x, surfaceHeight, objectCentre.z}, 0,
                       {objectSize.x, objectSize.z});
        if (line.Command() == "hedge") _opaquePlaneIds.push_back(_objectPlanes.back().Id);
        continue;
      }
      AddObjectPlane(ArPlaneAlignment::Vertical, {objectCentre.x, objectCentre.y, southWestCorner.z + objectSize.z}, 0,
                     {objectSize.x, objectSize.y});
      AddObjectPlane(ArPlaneAlignment::Vertical, {southWestCorner.x + objectSize.x, objectCentre.y, objectCentre.z}, 90,
                     {objectSize.z, objectSize.y});
      AddObjectPlane(ArPlaneAlignment::Vertical, {objectCentre.x, objectCentre.y, southWestCorner.z}, 180,
                     {objectSize.x, objectSize.y});
      AddObjectPlane(ArPlaneAlignment::Vertical, {southWestCorner.x, objectCentre.y, objectCentre.z}, 270,
                     {objectSize.z, objectSize.y});
    }
}

void DetectedPlanes::AddObjectPlane(ArPlaneAlignment alignment, const glm::vec3& centre, float headingDegrees,
                                    const glm::vec2& size) {
  // Tilts vertical planes, so that their normal points to headingDegrees instead of up.
  const float tiltDegrees = alignment == ArPlaneAlignment::Vertical ? 90 : 0;
  const Vector2 halfSize = size / 2.0f;
  _objectPlanes.push_back({Guid::New(),
                           alignment,
                           {centre, FromEuler({tiltDegrees, headingDegrees, 0})},
                           {halfSize, {halfSize.x, -halfSize.y}, -halfSize, {-halfSize.x, halfSize.y}}});
}

void DetectedPlanes::SetVehicleFloor(const std::optional<glm::vec3>& centre) {
  constexpr float VEHICLE_FLOOR_SIDE = 1.8f;  // metres
  std::erase_if(_objectPlanes, [&](const ArPlane& objectPlane) { return objectPlane.Id == _vehicleFloorId; });
  if (!centre) return;
  AddObjectPlane(ArPlaneAlignment::HorizontalUp, *centre, 0, {VEHICLE_FLOOR_SIDE, VEHICLE_FLOOR_SIDE});
  _objectPlanes.back().Id = _vehicleFloorId;
}

void DetectedPlanes::RemoveHiddenHits(std::vector<ArHit>& hits) const {
  const auto firstOpaqueHit = std::ranges::find_if(hits, [&](const ArHit& hit) {
    return hit.TrackableId == _vehicleFloorId ||
           std::ranges::find(_opaquePlaneIds, hit.TrackableId) != _opaquePlaneIds.end();
  });
  if (firstOpaqueHit != hits.end()) hits.erase(firstOpaqueHit + 1, hits.end());
}

std::vector<ArPlane> DetectedPlanes::ObjectPlanesNear(const glm::vec3& phonePosition) const {
  std::vector<ArPlane> nearPlanes;
  for (const ArPlane& objectPlane : _objectPlanes) {
    const Vector3 phoneOffsetFromCentre =
        glm::inverse(objectPlane.Centre.Rotation) * (phonePosition - objectPlane.Centre.Position);
    const Vector2 distanceBeyondEdges = glm::max(
        glm::abs(Vector2(phoneOffsetFromCentre.x, phoneOffsetFromCentre.z)) - HalfSizeOf(objectPlane), Vector2(0));
    if (phoneOffsetFromCentre.y > 0 &&
        glm::length(Vector3(distanceBeyondEdges, phoneOffsetFromCentre.y)) < DETECTION_RANGE)
      nearPlanes.push_back(objectPlane);
  }
  return nearPlanes;
}

std::vector<ArPlane> DetectedPlanes::GroundPatchesNear(const glm::vec3& phonePosition, float radiusMetres,
                                                       const SiteGround& ground) {
  std::vector<ArPlane> patches;
  for (int eastIndex = PatchIndexAt(phonePosition.x - radiusMetres);
       eastIndex <= PatchIndexAt(phonePosition.x + radiusMetres); ++eastIndex)
    for (int northIndex = PatchIndexAt(phonePosition.z - radiusMetres);
         northIndex <= PatchIndexAt(phonePosition.z + radiusMetres); ++northIndex) {
      const Vector3 patchCentre(PatchCentre(eastIndex), 0, PatchCentre(northIndex));
      if (glm::distance(Vector2(patchCentre.x, patchCentre.z), Vector2(phonePosition.x, phonePosition.z)) >
          radiusMetres)
        continue;
      if (!_maxHeightError) DetectGroundPatch({eastIndex, northIndex});
      const auto patch = _groundPatches.find({eastIndex, northIndex});
      if (patch == _groundPatches.end() || patch->second.ReportedAt > CurrentClock().FrameStartedAt()) continue;
      const auto slopeAlong = [&](const Vector3& direction) {
        const Vector3 from = patchCentre - direction, to = patchCentre + direction;
        return static_cast<float>(ground.HeightAt(to.x, to.z) - ground.HeightAt(from.x, from.z)) / PATCH_SIZE;
      };
      const Vector3 groundNormal = glm::normalize(Vector3(-slopeAlong(RIGHT), 1, -slopeAlong(FORWARD)));
      const float halfSide = PATCH_SIZE / 2 / groundNormal.y;  // longer on a slope, so that patches leave no gaps
      patches.push_back({patch->second.Id,
                         ArPlaneAlignment::HorizontalUp,
                         {patchCentre + UP * patch->second.HeightError, Quaternion(UP, groundNormal)},
                         {{halfSide, halfSide}, {halfSide, -halfSide}, {-halfSide, -halfSide}, {-halfSide, halfSide}}});
    }
  return patches;
}

void DetectedPlanes::DetectGroundPatch(const std::pair<int, int>& patchIndexes) {
  constexpr double REPORT_DELAY = 1;  // seconds until tracking reports the patch
  if (_groundPatches.contains(patchIndexes)) return;
  const float maxHeightError = _maxHeightError.value_or(0);
  _groundPatches[patchIndexes] = {Guid::New(),
                                  std::uniform_real_distribution(-maxHeightError, maxHeightError)(_randomGenerator),
                                  _maxHeightError ? CurrentClock().FrameStartedAt() + REPORT_DELAY : 0};
}

void DetectedPlanes::DetectGroundPatchesFrom(const TruePose& phonePose) {
  // The cosine of 30°, which is the largest angle between the view direction and a patch in view.
  constexpr float MIN_VIEW_COSINE = 0.87f;
  if (!_maxHeightError || phonePose.Position.y <= 0) return;  // the street is not visible from inside a trench
  const Vector3 &phonePosition = phonePose.Position, viewDirection = phonePose.Rotation() * FORWARD;
  DetectGroundPatch({PatchIndexAt(phonePosition.x), PatchIndexAt(phonePosition.z)});
  for (int eastIndex = PatchIndexAt(phonePosition.x - DETECTION_RANGE);
       eastIndex <= PatchIndexAt(phonePosition.x + DETECTION_RANGE); ++eastIndex)
    for (int northIndex = PatchIndexAt(phonePosition.z - DETECTION_RANGE);
         northIndex <= PatchIndexAt(phonePosition.z + DETECTION_RANGE); ++northIndex) {
      const Vector3 patchDirection = Vector3(PatchCentre(eastIndex), 0, PatchCentre(northIndex)) - phonePosition;
      if (glm::dot(glm::normalize(patchDirection), viewDirection) > MIN_VIEW_COSINE)
        DetectGroundPatch({eastIndex, northIndex});
    }
}

std::optional<ArHit> CastRayAtPlane(const ArPlane& plane, const glm::vec3& origin, const glm::vec3& unitDirection) {
  const Vector3 normal = plane.Centre.Rotation * UP;
  const float incidenceCosine = -glm::dot(unitDirection, normal),
              heightAbovePlane = glm::dot(origin - plane.Centre.Position, normal);
  // The negated comparison also excludes NaN, which is the cosine of a ray without a direction.
  if (!(incidenceCosine > 0) || heightAbovePlane < 0) return std::nullopt;
  ArHit hit;
  hit.TrackableId = plane.Id;
  hit.DistanceMetres = heightAbovePlane / incidenceCosine;
  hit.HitPose = {origin + unitDirection * hit.DistanceMetres, plane.Centre.Rotation};
  const Vector3 distanceFromCentre =
      glm::abs(glm::inverse(plane.Centre.Rotation) * (hit.HitPose.Position - plane.Centre.Position));
  const bool isWithinBoundary =
      distanceFromCentre.x <= HalfSizeOf(plane).x && distanceFromCentre.z <= HalfSizeOf(plane).y;
  hit.Kind = isWithinBoundary ? ArHitKind::PlaneWithinBoundary : ArHitKind::PlaneInfinite;
  return hit;
}

}  // namespace plom
