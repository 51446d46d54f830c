/*
 * Places the scene round the camera and converts between geographic and world coordinates. Below
 * the scene root, one movable root follows the ground and another follows the ellipsoid, so each
 * can be lifted on its own. PlaceOrigin() comes first and PlaceEllipsoid() after it, because the
 * latter works from the root position and the ground that the former has reset. Later height
 * changes of the ellipsoid go through SetEllipsoidalHeight(). Tokens held by callers keep the
 * relief shown, or the ellipsoid coupled to the ground, until they are released.
 */
#include "SceneReferenceFrame.h"

#include "Clock.h"
#include "Constants.h"
#include "GpsUtils.h"
#include "LogManager.h"
#include "PlacemarkMobileClicker.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "UserLocationManager.h"
#include "VectorExtensions.h"

namespace plom {

SceneReferenceFrame::SceneReferenceFrame(std::shared_ptr<const ILandscapeApiFacade> landscapeApiFacade)
    : _landscapeApiFacade(std::move(landscapeApiFacade)), _log(LogManager::GetLogger<SceneReferenceFrame>()) {}

void SceneReferenceFrame::OnCreated() {
  SceneObject* dynamicObjects = FindObject(Constants::ROOT);
  if (!dynamicObjects)
    throw std::runtime_error("Can't find root of the scene. DynamicObjects game object is expected.");
  _sceneRoot = SceneObject::Create("SceneOrigin", dynamicObjects);
  SelectPlacemarksOnTap(*_sceneRoot);
  _ellipsoidalRoot = SceneObject::Create("Ellipsoidal", &*_sceneRoot);
  _ellipsoidalPlacemarksRoot = SceneObject::Create("Placemarks", &*_ellipsoidalRoot);
  _ellipsoidalBimRoot = SceneObject::Create("BimModels", &*_ellipsoidalRoot);
  _landscapeRelatedRoot = SceneObject::Create("LandscapeRelated", &*_sceneRoot);
  _landscapeRelatedPlacemarksRoot = SceneObject::Create("Placemarks", &*_landscapeRelatedRoot);
  _tagsRoot = SceneObject::Create("Tags", &*_landscapeRelatedRoot);
  _projectionsRoot = SceneObject::Create("Projections", &*_landscapeRelatedRoot);
  _landscapeRelatedBimRoot = SceneObject::Create("BimModels", &*_landscapeRelatedRoot);
  for (SceneObject* movableRoot : {&*_sceneRoot, &*_ellipsoidalRoot, &*_landscapeRelatedRoot})
    movableRoot->SetAsMovableRoot();

  auto& userLocationManager = SingletonOf<UserLocationManager>();
  userLocationManager.Init(this);
  _landscape = &Object().Add<LandscapeProvider>();
  _landscape->Initialize(_landscapeApiFacade, userLocationManager, *_landscapeRelatedRoot, *_ellipsoidalRoot);
  _landscape->TilesAdded.AddListener(this, [this] {
    // New tiles may change the ground height under the user, so it is corrected before the
    // listeners are told.
    UpdateFlatGroundHeight();
    _onSurfaceModeChanged.Invoke();
  });
}

void SceneReferenceFrame::PlaceOrigin(const GeoCoordinate& location, float azimuthDegrees,
                                      const Vector3& cameraPosition, const Vector3& cameraEuler) {
  _origin = location;
  _landscapeRelatedRoot->SetLocalPosition(Vector3(0));
  // The local position of the root contains the climbs recorded in _groundLift, so both must be
  // reset together. Otherwise, the next climb would start from an offset that the root no longer
  // has.
  _groundLift = {};
  _sceneRoot->SetPosition(cameraPosition);
  // Makes the camera look along azimuthDegrees within the scene. With a camera heading of 90 and
  // an azimuth of 30, the root is turned to 60, and azimuth 30 of the scene then points to 90.
  _sceneRoot->SetEuler({0, HeadingOf(FromEuler(cameraEuler)) - azimuthDegrees, 0});
}

void SceneReferenceFrame::SetSceneRootHorizontalPosition(const Vector3& position) {
  _sceneRoot->SetPosition({position.x, _sceneRoot->Position().y, position.z});
}

void SceneReferenceFrame::RotateSceneRoot(float deltaDegrees) {
  // Turning about the camera keeps the user's location and changes only the direction. The scene
  // turns the opposite way: a delta of 10 turns the root by -10.
  RotateSceneRootAround(MainCamera().Position(), UP, -deltaDegrees);
}

void SceneReferenceFrame::RotateSceneRootAround(const Vector3& point, const Vector3& axis, float degrees) {
  _sceneRoot->RotateAround(point, axis, degrees);
}

void SceneReferenceFrame::TranslateSceneRoot(const GeoCoordinate& coordinate, bool compensateLandscapeDifference) {
  const GeoCoordinate userLocation = WorldToGeoCoordinate(MainCamera().Position());
  // The scene moves, not the camera. If the target is 10 m east and 5 m north of the user, the
  // root moves 10 m west and 5 m south, along the axes of the turned scene.
  const Enu offsetToTarget = GpsUtils::GeodeticToEnu(coordinate.Latitude, coordinate.Longitude, 0,
                                                     userLocation.Latitude, userLocation.Longitude, 0);
  const Vector3 sceneTranslation =
      SkipY(_sceneRoot->Rotation() * Vector3(-offsetToTarget.East, 0, -offsetToTarget.North));
  if (!compensateLandscapeDifference) return _sceneRoot->Translate(sceneTranslation);

  MoveAlongGround([&] { _sceneRoot->Translate(sceneTranslation); });
  _landscape->CheckLoadNeeded();
  if (!TerrainAtUser().HeightAboveSceneStart) _log->LogWarning("Surface is not loaded yet");
}

void SceneReferenceFrame::TranslateSceneRoot(const Vector3& offset, bool relatedToCamera) {
  _sceneRoot->Translate(SkipY(relatedToCamera ? offset : MainCamera().Rotation() * offset));
}

// _ellipsoidLocalY is stored without the surface offset, so repeated calls with the stored value
// do not add the offset up. With -150 stored and an offset of 2, the root is placed at -152, or at
// -150 if the GNSS height is chosen.
void SceneReferenceFrame::SetEllipsoidalHeight(float metres) {
  _ellipsoidLocalY = metres;
  SetYPosition(*_ellipsoidalRoot, _ellipsoidLocalY - (IsGnssHeightChosen() ? 0 : _surfaceOffset), true);
}

// The ground always moves. The ellipsoid moves with it unless the GNSS height is in use, and even
// then while a coupling token is held.
void SceneReferenceFrame::LiftSceneRoot(float metres) {
  _landscapeRelatedRoot->Translate(UP * metres);
  if (!IsGnssHeightUsed() || !_ellipsoidCouplingToken.expired()) SetEllipsoidalHeight(_ellipsoidLocalY + metres);
}

void SceneReferenceFrame::LiftEllipsoidalRoot(float metres) {
  if (IsGnssHeightUsed()) _isEllipsoidHeightKnown = true;  // the receiver has measured the ellipsoid's height
  SetEllipsoidalHeight(_ellipsoidLocalY + metres);
}

Routine SceneReferenceFrame::LiftWithAnimation(float metres, void (SceneReferenceFrame::*lift)(float)) {
  constexpr double LIFTS_PER_SECOND = 4;  // a lift takes a quarter of a second
  float appliedMetres = 0;
  for (double progress = 0; progress < 1;) {
    progress += LIFTS_PER_SECOND * CurrentClock().FrameDelta();
    // Applies only the difference from the last frame, so other lifts during the animation are
    // kept. For 2 m and frames of 0.1 s, the steps are 0.8, 0.8 and 0.4 m, because the progress is
    // capped at 1.
    const float targetMetres = metres * static_cast<float>(std::min(progress, 1.0));
    (this->*lift)(targetMetres - appliedMetres);
    appliedMetres = targetMetres;
    co_yield NextFrame{};
  }
}

Routine SceneReferenceFrame::LiftSceneRootWithAnimation(float metres) {
  return LiftWithAnimation(metres, &SceneReferenceFrame::LiftSceneRoot);
}
Routine SceneReferenceFrame::LiftEllipsoidalRootWithAnimation(float metres) {
  return LiftWithAnimation(metres, &SceneReferenceFrame::LiftEllipsoidalRoot);
}

void SceneReferenceFrame::UpdateSurfaceOffset(float metres) {
  _surfaceOffset = metres;
  SetEllipsoidalHeight(_ellipsoidLocalY);
}

// Callers share one token, and the coupling ends when the last of them releases it. Only a weak
// pointer is stored here, since a strong one would never let it end.
std::shared_ptr<void> SceneReferenceFrame::CoupleEllipsoidToScene() {
  std::shared_ptr<void> couplingToken = _ellipsoidCouplingToken.lock();
  if (!couplingToken) _ellipsoidCouplingToken = couplingToken = std::make_shared<char>();
  return couplingToken;
}

template <class Change>
void SceneReferenceFrame::ChangeHeightSource(const Change& change) {
  // Must be read before the change, or the loss could not be noticed. The height is then set again
  // because the surface offset may count now or no longer count.
  const bool wasGnssHeightUsed = IsGnssHeightUsed();
  change();
  SetEllipsoidalHeight(_ellipsoidLocalY);
  if (wasGnssHeightUsed && !IsGnssHeightUsed() && _ellipsoidCouplingToken.expired()) GnssHeightsLost.Invoke();
}

void SceneReferenceFrame::OnGnssModeChanged(GnssMode mode) {
  ChangeHeightSource([&] { _gnssMode = mode; });
}

void SceneReferenceFrame::OnIsGnssElevationEnabledChanged(bool isEnabled) {
  if (isEnabled != _isGnssHeightEnabled) ChangeHeightSource([&] { _isGnssHeightEnabled = isEnabled; });
}

void SceneReferenceFrame::SetGnssHeightsAvailable(bool areAvailable) {
  if (areAvailable != _areGnssHeightsAvailable) ChangeHeightSource([&] { _areGnssHeightsAvailable = areAvailable; });
}

// ---- the ground ----

std::shared_ptr<void> SceneReferenceFrame::KeepReliefShown() {
  if (!_reliefToken.expired()) return _reliefToken.lock();
  // The token holds a null pointer but still owns this deleter, which runs when the last copy is
  // gone. By then _reliefToken has expired, so ShowOrHideRelief() returns to the user's choice.
  // Because the pointer is null, a held token also tests as false; use expired() instead.
  const std::shared_ptr<void> reliefToken(nullptr, [scene = Ref<SceneReferenceFrame>(this)](void*) {
    if (scene) scene->ShowOrHideRelief();
  });
  _reliefToken = reliefToken;
  ShowOrHideRelief();
  return reliefToken;
}

void SceneReferenceFrame::SetReliefChosen(bool isChosen) {
  _isReliefChosen = isChosen;
  ShowOrHideRelief();
}

void SceneReferenceFrame::ShowOrHideRelief() {
  const bool mustShowRelief = _isReliefChosen || !_reliefToken.expired();
  if (mustShowRelief == _isReliefShown) return;
  // Must be set before UpdateFlatGroundHeight(), because TerrainAtUser() reads it.
  _isReliefShown = mustShowRelief;
  _isReliefShown ? _landscape->ElevateMesh() : _landscape->FlattenMesh();
  UpdateFlatGroundHeight();
  _onSurfaceModeChanged.Invoke();
}

float SceneReferenceFrame::HeightAboveShownGround(const Vector3& point) const {
  return point.y - _landscape->GetSurfacePoint(point).y;
}

// Measures from the relief even while flat ground is shown. Relief heights count from the ground
// at the start: if that is at -1.5 and the relief is 4, a point at 5 is 2.5 m above the terrain.
float SceneReferenceFrame::HeightAboveTerrain(const Vector3& point) const {
  const auto reliefHeight = _landscape->FindReliefHeight(point);
  return point.y - (reliefHeight ? GroundHeightAtStart() + *reliefHeight : _landscape->FlatGroundHeight());
}

Vector3 SceneReferenceFrame::GeoCoordinateToWorld(const GeoCoordinate& coordinate) const {
  // Without the origin's altitude, offset.Up counts from the ellipsoid, as _ellipsoidalRoot needs.
  // A coordinate that has no altitude is then moved vertically onto the shown ground.
  const Enu offset = GpsUtils::GeodeticToScene(coordinate, _origin.IgnoreAltitude());
  const Vector3 point = _ellipsoidalRoot->ToWorld(Vector3(offset.East, offset.Up, offset.North));
  return coordinate.HasAltitude ? point : point - UP * HeightAboveShownGround(point);
}

GroundLift::Terrain SceneReferenceFrame::TerrainAtUser() const {
  if (!_landscape->HasTerrain()) return {};
  return {_landscape->FindReliefHeight(MainCamera().Position()), _isReliefShown};
}

void SceneReferenceFrame::UpdateFlatGroundHeight() {
  // Only the change of the offset is applied: from 1 to 3, the root rises by 2 m. So lifts made by
  // LiftSceneRoot() are kept.
  const float previousOffset = _groundLift.FlatGroundOffset();
  _groundLift.UpdateFlatGroundHeight(TerrainAtUser());
  if (const float climb = _groundLift.FlatGroundOffset() - previousOffset; climb != 0)
    _landscapeRelatedRoot->Translate(UP * climb);
}

float SceneReferenceFrame::ApplyClimbAndFindDrift(float metresBelowCamera) {
  // With the camera at 1.2 and the ground 1.5 m below it, the ground is at -0.3. If it was at -1.5
  // at the start, _groundLift gets 1.2. A climb moves the root at once, but the drift is only
  // returned to the caller.
  const float groundHeight = MainCamera().Position().y - metresBelowCamera,
              previousOffset = _groundLift.FlatGroundOffset();
  const float verticalDrift = _groundLift.ApplyClimbAndFindDrift(groundHeight - GroundHeightAtStart(), TerrainAtUser());
  if (const float climb = _groundLift.FlatGroundOffset() - previousOffset; climb != 0)
    _landscapeRelatedRoot->Translate(UP * climb);
  return verticalDrift;
}

// Positive if the camera is too high: 1.9 m above the terrain instead of the expected 1.5 gives
// 0.4. Without a relief height at the camera, no drift is reported.
float SceneReferenceFrame::GetVerticalDrift(float expectedHeightMetres) const {
  const Vector3 cameraPosition = MainCamera().Position();
  return _landscape->FindReliefHeight(cameraPosition) ? HeightAboveTerrain(cameraPosition) - expectedHeightMetres : 0;
}

// ---- the ellipsoid ----

void SceneReferenceFrame::PlaceEllipsoid(std::optional<float> groundHeightMetres) {
  _isEllipsoidHeightKnown = groundHeightMetres.has_value();
  const float groundHeight = groundHeightMetres.value_or(0);
  const Vector3 rootPosition = GetSceneRootPosition();
  const Vector3 groundPoint(rootPosition.x, GroundHeightAtStart(), rootPosition.z);
  // With the root at 0, the ground at -1.5 and a ground height of 150, this passes -151.5, which
  // is 150 m below the ground. An unknown height counts as 0 and puts the ellipsoid at ground
  // level.
  SetEllipsoidalHeight(groundPoint.y - rootPosition.y - groundHeight);
  _log->LogInfoFormat(
      "Initialized ellipsoid position. Initial location: {0}, root position {1}, user position {2}, ellipsoidal height "
      "of the landscape at the initial location {3}, origin ellipsoid position world {4}.",
      _origin, ToJson(rootPosition), ToJson(MainCamera().Position()), groundHeight,
      ToJson(Vector3(groundPoint.x, groundPoint.y - groundHeight, groundPoint.z)));
}

std::optional<float> SceneReferenceFrame::CurvatureDropAt(const Vector3& worldPoint) const {
  const Vector3 rootPosition = _ellipsoidalRoot->Position();
  return GeoUtils::CalculateEllipsoidalCurvatureAtTheProjectionOfPoint({worldPoint.x, worldPoint.z},
                                                                       {rootPosition.x, rootPosition.z});
}

// The ellipsoid curves away from the horizontal plane through its root. If the drop is 0.08 m and
// the root is at -150, the surface is at -150.08. Where no drop can be calculated, the two methods
// below return OUT_OF_BOUNDS_POINT or defaultResult.
std::optional<Vector3> SceneReferenceFrame::FindSurfacePoint(const Vector3& worldPoint) const {
  const std::optional<float> curvatureDrop = CurvatureDropAt(worldPoint);
  if (!curvatureDrop) return std::nullopt;
  return Vector3(worldPoint.x, _ellipsoidalRoot->Position().y - *curvatureDrop, worldPoint.z);
}

Vector3 SceneReferenceFrame::GetPointOnTheEllipsoidAtTheSpecifiedHorizontalPosition(const Vector3& worldPoint) const {
  return FindSurfacePoint(worldPoint).value_or(Constants::OUT_OF_BOUNDS_POINT);
}

double SceneReferenceFrame::GetEllipsoidalHeightOfThePoint(const Vector3& worldPoint, double defaultResult) const {
  const auto surfacePoint = FindSurfacePoint(worldPoint);
  return surfacePoint ? worldPoint.y - surfacePoint->y : defaultResult;
}

}  // namespace plom
