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
  ListenForTaps(*_sceneRoot);
  _ellipsoidalRoot = SceneObject::Create("Ellipsoidal", &*_sceneRoot);
  _ellipsoidalPlacemarksRoot = SceneObject::Create("Placemarks", &*_ellipsoidalRoot);
  _ellipsoidalBimRoot = SceneObject::Create("BimModels", &*_ellipsoidalRoot);
  _landscapeRelatedRoot = SceneObject::Create("LandscapeRelated", &*_sceneRoot);
  _landscapeRelatedPlacemarksRoot = SceneObject::Create("Placemarks", &*_landscapeRelatedRoot);
  _tagsRoot = SceneObject::Create("Tags", &*_landscapeRelatedRoot);
  _projectionsRoot = SceneObject::Create("Projections", &*_landscapeRelatedRoot);
  _landscapeRelatedBimRoot = SceneObject::Create("BimModels", &*_landscapeRelatedRoot);
  for (SceneObject* moved : {&*_sceneRoot, &*_ellipsoidalRoot, &*_landscapeRelatedRoot}) moved->SetAsMovableRoot();

  auto& userLocationManager = SingletonOf<UserLocationManager>();
  userLocationManager.Init(this);
  _landscape = &Object().Add<LandscapeProvider>();
  _landscape->Initialize(_landscapeApiFacade, userLocationManager, *_landscapeRelatedRoot, *_ellipsoidalRoot);
  _landscape->TilesAdded.AddListener(this, [this] {
    UpdateFlatGround();
    _onSurfaceModeChanged.Invoke();
  });
}

void SceneReferenceFrame::ResetOrigin(const GeoCoordinate& location, float azimuthDegrees,
                                      const Vector3& cameraPosition, const Vector3& cameraEuler) {
  _origin = location;
  _landscapeRelatedRoot->SetLocalPosition(Vector3(0));
  _groundLift = {};
  _sceneRoot->SetPosition(cameraPosition);
  _sceneRoot->SetEuler({0, HeadingOf(FromEuler(cameraEuler)) - azimuthDegrees, 0});
}

void SceneReferenceFrame::SetSceneRootHorizontalPosition(const Vector3& position) {
  _sceneRoot->SetPosition({position.x, _sceneRoot->Position().y, position.z});
}

void SceneReferenceFrame::RotateSceneRoot(float deltaDegrees) {
  RotateSceneRootAround(MainCamera().Position(), UP, -deltaDegrees);
}

void SceneReferenceFrame::RotateSceneRootAround(const Vector3& point, const Vector3& axis, float degrees) {
  _sceneRoot->RotateAround(point, axis, degrees);
}

void SceneReferenceFrame::TranslateSceneRoot(const GeoCoordinate& coordinate, bool compensateLandscapeDifference) {
  const GeoCoordinate user = WorldToGeoCoordinate(MainCamera().Position());
  const Enu toTarget =
      GpsUtils::GeodeticToEnu(coordinate.Latitude, coordinate.Longitude, 0, user.Latitude, user.Longitude, 0);
  const Vector3 offset = SkipY(_sceneRoot->Rotation() * Vector3(-toTarget.East, 0, -toTarget.North));
  if (!compensateLandscapeDifference) return _sceneRoot->Translate(offset);

  MoveAlongGround([&] { _sceneRoot->Translate(offset); });
  _landscape->CheckLoadNeeded();
  if (!TerrainAtUser().HeightAboveStart) _log->LogWarning("Surface is not loaded yet");
}

void SceneReferenceFrame::TranslateSceneRoot(const Vector3& offset, bool relatedToCamera) {
  _sceneRoot->Translate(SkipY(relatedToCamera ? offset : MainCamera().Rotation() * offset));
}

void SceneReferenceFrame::SetEllipsoidalHeight(float metres) {
  _ellipsoidalHeight = metres;
  SetYPosition(*_ellipsoidalRoot, _ellipsoidalHeight - (IsGnssHeightChosen() ? 0 : _surfaceOffset), true);
}

void SceneReferenceFrame::LiftSceneRoot(float metres) {
  _landscapeRelatedRoot->Translate(UP * metres);
  if (!IsGnssHeightUsed() || !_couplingToken.expired()) SetEllipsoidalHeight(_ellipsoidalHeight + metres);
}

void SceneReferenceFrame::LiftEllipsoidalRoot(float metres) {
  if (IsGnssHeightUsed()) _isEllipsoidPlaced = true;  // the receiver has measured the ellipsoid's height
  SetEllipsoidalHeight(_ellipsoidalHeight + metres);
}

Routine SceneReferenceFrame::LiftWithAnimation(float metres, void (SceneReferenceFrame::*lift)(float)) {
  constexpr double SPEED = 4;  // lifts per second, so that a lift takes a quarter of a second
  float appliedMetres = 0;
  for (double progress = 0; progress < 1;) {
    progress += SPEED * CurrentClock().FrameDelta();
    const float target = metres * static_cast<float>(std::min(progress, 1.0));
    (this->*lift)(target - appliedMetres);
    appliedMetres = target;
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
  SetEllipsoidalHeight(_ellipsoidalHeight);
}

std::shared_ptr<void> SceneReferenceFrame::CoupleHeights() {
  std::shared_ptr<void> token = _couplingToken.lock();
  if (!token) _couplingToken = token = std::make_shared<char>();
  return token;
}

template <class Change>
void SceneReferenceFrame::ApplyHeightChange(const Change& change) {
  const bool wasGnssUsed = IsGnssHeightUsed();
  change();
  SetEllipsoidalHeight(_ellipsoidalHeight);
  if (wasGnssUsed && !IsGnssHeightUsed() && _couplingToken.expired()) GnssHeightsLost.Invoke();
}

void SceneReferenceFrame::OnGnssModeChanged(GnssMode mode) {
  ApplyHeightChange([&] { _gnssMode = mode; });
}

void SceneReferenceFrame::OnIsGnssElevationEnabledChanged(bool isEnabled) {
  if (isEnabled != _isGnssHeightEnabled) ApplyHeightChange([&] { _isGnssHeightEnabled = isEnabled; });
}

void SceneReferenceFrame::SetGnssHeightsAvailable(bool areAvailable) {
  if (areAvailable != _areGnssHeightsAvailable) ApplyHeightChange([&] { _areGnssHeightsAvailable = areAvailable; });
}

// ---- the ground ----

std::shared_ptr<void> SceneReferenceFrame::KeepReliefShown() {
  if (!_reliefToken.expired()) return _reliefToken.lock();
  const std::shared_ptr<void> reliefToken(nullptr, [scene = Ref<SceneReferenceFrame>(this)](void*) {
    if (scene) scene->UpdateRelief();
  });
  _reliefToken = reliefToken;
  UpdateRelief();
  return reliefToken;
}

void SceneReferenceFrame::ChooseRelief(bool isChosen) {
  _isReliefChosen = isChosen;
  UpdateRelief();
}

void SceneReferenceFrame::UpdateRelief() {
  const bool isShown = _isReliefChosen || !_reliefToken.expired();
  if (isShown == _isReliefShown) return;
  _isReliefShown = isShown;
  _isReliefShown ? _landscape->ElevateMesh() : _landscape->FlattenMesh();
  UpdateFlatGround();
  _onSurfaceModeChanged.Invoke();
}

float SceneReferenceFrame::HeightAboveShownGround(const Vector3& point) const {
  return point.y - _landscape->GetSurfacePoint(point).y;
}

float SceneReferenceFrame::HeightAboveTrueGround(const Vector3& point) const {
  const auto relief = _landscape->FindRelief(point);
  return point.y - (relief ? StartGroundHeight() + *relief : _landscape->FlatGroundHeight());
}

Vector3 SceneReferenceFrame::GeoCoordinateToWorld(const GeoCoordinate& coordinate) const {
  const Enu offset = GpsUtils::GeodeticToScene(coordinate, _origin.IgnoreAltitude());
  const Vector3 point = _ellipsoidalRoot->ToWorld(Vector3(offset.East, offset.Up, offset.North));
  return coordinate.HasAltitude ? point : point - UP * HeightAboveShownGround(point);
}

GroundLift::Terrain SceneReferenceFrame::TerrainAtUser() const {
  if (!_landscape->HasTerrain()) return {};
  return {_landscape->FindRelief(MainCamera().Position()), _isReliefShown};
}

void SceneReferenceFrame::UpdateFlatGround() {
  const float before = _groundLift.FlatGroundOffset();
  _groundLift.UpdateFlatGround(TerrainAtUser());
  if (const float climb = _groundLift.FlatGroundOffset() - before; climb != 0)
    _landscapeRelatedRoot->Translate(UP * climb);
}

float SceneReferenceFrame::ApplyMeasuredGround(float metresBelowCamera) {
  const float ground = MainCamera().Position().y - metresBelowCamera, before = _groundLift.FlatGroundOffset();
  const float drift = _groundLift.ApplyMeasurement(ground - StartGroundHeight(), TerrainAtUser());
  if (const float climb = _groundLift.FlatGroundOffset() - before; climb != 0)
    _landscapeRelatedRoot->Translate(UP * climb);
  return drift;
}

float SceneReferenceFrame::GetVerticalDrift(float expectedHeightMetres) const {
  const Vector3 camera = MainCamera().Position();
  return _landscape->FindRelief(camera) ? HeightAboveTrueGround(camera) - expectedHeightMetres : 0;
}

// ---- the ellipsoid ----

void SceneReferenceFrame::PlaceEllipsoid(std::optional<float> groundHeightMetres) {
  _isEllipsoidPlaced = groundHeightMetres.has_value();
  const float groundHeight = groundHeightMetres.value_or(0);
  const Vector3 rootPosition = GetSceneRootPosition();
  const Vector3 groundPoint(rootPosition.x, StartGroundHeight(), rootPosition.z);
  SetEllipsoidalHeight(groundPoint.y - rootPosition.y - groundHeight);
  _log->LogInfoFormat(
      "Initialized ellipsoid position. Initial location: {0}, root position {1}, user position {2}, ellipsoidal height "
      "of the landscape at the initial location {3}, origin ellipsoid position world {4}.",
      _origin, ToJson(rootPosition), ToJson(MainCamera().Position()), groundHeight,
      ToJson(Vector3(groundPoint.x, groundPoint.y - groundHeight, groundPoint.z)));
}

std::optional<float> SceneReferenceFrame::CurvatureDropAt(const Vector3& worldPoint) const {
  const Vector3 root = _ellipsoidalRoot->Position();
  return GeoUtils::CalculateEllipsoidalCurvatureAtTheProjectionOfPoint({worldPoint.x, worldPoint.z}, {root.x, root.z});
}

std::optional<Vector3> SceneReferenceFrame::FindSurfacePoint(const Vector3& worldPoint) const {
  const std::optional<float> drop = CurvatureDropAt(worldPoint);
  if (!drop) return std::nullopt;
  return Vector3(worldPoint.x, _ellipsoidalRoot->Position().y - *drop, worldPoint.z);
}

Vector3 SceneReferenceFrame::GetPointOnTheEllipsoidAtTheSpecifiedHorizontalPosition(const Vector3& worldPoint) const {
  return FindSurfacePoint(worldPoint).value_or(Constants::OUT_OF_BOUNDS_POINT);
}

double SceneReferenceFrame::GetEllipsoidalHeightOfThePoint(const Vector3& worldPoint, double defaultResult) const {
  const auto surface = FindSurfacePoint(worldPoint);
  return surface ? worldPoint.y - surface->y : defaultResult;
}

}  // namespace plom
