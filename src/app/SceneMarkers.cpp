#include "SceneMarkers.h"

#include "Camera.h"
#include "ExecutionContext.h"
#include "GnssManager.h"
#include "GpsUtils.h"
#include "MobileMainSceneManager.h"
#include "Renderer.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Text3d.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

// Builds a disc on the ground with a pin above it, which can be seen from every side.
void BuildGnssMarker(SceneObject& root) {
  constexpr Colour MARKER_COLOUR{0.1f, 0.42f, 0.9f, 1};
  const auto addMarkerPart = [&](MeshPtr mesh, const Vector3& position, const Vector3& scale) {
    const auto markerPart = SceneObject::Create("Part", &root);
    markerPart->SetLocalPosition(position);
    markerPart->SetLocalScale(scale);
    auto& renderer = markerPart->Add<MeshRenderer>();
    renderer.SetSharedMesh(std::move(mesh));
    auto material = std::make_shared<Material>("Standard");
    material->SetMainColour(MARKER_COLOUR);
    renderer.SetSharedMaterial(std::move(material));
  };
  addMarkerPart(CylinderMesh(), {0, 0.01f, 0}, {0.3f, 0.01f, 0.3f});
  addMarkerPart(CylinderMesh(), {0, 0.3f, 0}, {0.03f, 0.3f, 0.03f});
  addMarkerPart(SphereMesh(), {0, 0.65f, 0}, Vector3(0.16f));
}

void BuildWorldDirections(SceneObject& root) {
  constexpr float LETTER_DISTANCE = 40, LETTER_SIZE = 1.6f;  // metres; the distance is from the user
  constexpr std::array<const char*, 4> LETTERS{"N", "E", "S", "W"};
  for (std::size_t i = 0; i < LETTERS.size(); ++i) {
    const auto directionObject = SceneObject::Create(LETTERS[i], &root);
    directionObject->SetLocalEuler({0, 90.0f * static_cast<float>(i), 0});
    auto& letterText = SceneObject::Create("Sign", directionObject.Get())->Add<TextRenderer>();
    letterText.SetFormat({.Size = LETTER_SIZE,
                          .Style = FontStyle::Bold,
                          .Alignment = TextAlignment::Centre,
                          .Tint = WHITE,
                          .Wrap = false});
    letterText.SetText(LETTERS[i]);
    letterText.Object().SetLocalPosition({0, 0, LETTER_DISTANCE});
  }
}

}  // namespace

void SceneMarkers::OnCreated() {
  _worldDirections = Instantiate(&BuildWorldDirections, "WorldDirections", SceneObject::Create("StaticObjects").Get());
  _worldDirections->SetActive(false);  // north is unknown before a calibration
  _gnssMarker = &AddToRoot(*Instantiate(&BuildGnssMarker, "GnssMarker"));
  _gnssMarker->SetActive(false);
}

void SceneMarkers::OnFirstFrame() {
  _gnssManager = &SingletonOf<GnssManager>();
  Main().Options()->OnGnssLocationEnableChanged.AddListener(this, &SceneMarkers::SetGnssMarkerState);
}

// Keeps the letters around the user, and rotates them with the scene.
void SceneMarkers::OnEveryFrame() {
  _worldDirections->SetPosition(MainCamera().Position());
  const float sceneRotation = SingletonOf<SceneManager>().GetSceneRootRotation();
  if (std::exchange(_previousSceneRotation, sceneRotation) != sceneRotation)
    _worldDirections->SetEuler({0, sceneRotation, 0});
}

void SceneMarkers::SetGnssMarkerState(bool state) {
  _gnssMarker->SetActive(state);
  if (state)
    StartTimer("UpdateGnssMarkerPosition", 0, 1, [this] { UpdateGnssMarkerPosition(); });
  else
    CancelTimer("UpdateGnssMarkerPosition");
}

void SceneMarkers::HideMarkers() {
  SetGnssMarkerState(false);
  _worldDirections->SetActive(false);
}

void SceneMarkers::ShowMarkers() {
  SetGnssMarkerState(Main().CurrentOptions().IsGnssLocationEnabled);
  _worldDirections->SetActive(true);
}

// Moves the pin to the newest fix or, if that is not valid, to the company's default location.
void SceneMarkers::UpdateGnssMarkerPosition() {
  CompanyPtr company;
  ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
  if (!company) return;
  const GnssData fix = _gnssManager->ReadGnss();
  const double markerLatitude = fix.IsValid() ? fix.Latitude : company->DefaultLatitude;
  const double markerLongitude = fix.IsValid() ? fix.Longitude : company->DefaultLongitude;
  const UserLocationManager& userLocationManager = SingletonOf<UserLocationManager>();
  const GeoCoordinate originLocation = userLocationManager.GetOriginLocation();
  const auto offsetFromOrigin =
      GpsUtils::GeodeticToEnu(markerLatitude, markerLongitude, 0, originLocation.Latitude, originLocation.Longitude, 0);
  const SceneObject& sceneRoot = SingletonOf<SceneManager>().GetSceneRootContainer();
  const Vector3 markerPosition =
      sceneRoot.Position() + sceneRoot.DirectionToWorld(Vector3(offsetFromOrigin.East, 0, offsetFromOrigin.North));
  const auto groundPoint = SingletonOf<SceneManager>().GetLandscape().FindSurfacePoint(markerPosition);
  _gnssMarker->SetPosition(groundPoint.value_or(markerPosition - UP * userLocationManager.GetUserHeight()));
  _gnssMarker->SetEuler({_gnssMarker->Euler().x, Camera::Main()->Object().Heading(), 0});
}

}  // namespace plom
