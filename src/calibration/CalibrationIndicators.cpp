#include "CalibrationIndicators.h"

#include "Clock.h"
#include "Culture.h"
#include "IUserLocationManager.h"
#include "Localisation.h"
#include "Renderer.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Text3d.h"

namespace plom {

void AccuracyPanelController::SetAccuracy(float degrees) {
  const bool isAccuracyKnown = std::isfinite(degrees) && degrees != 0;
  // Rounds to one decimal place. Halves are rounded to the even digit.
  Value->SetText(isAccuracyKnown ? FormatNumberForUser(std::nearbyint(degrees * 10) / 10, 0, 1) + "º" : "");
  Value->SetTint(GetAccuracyColor(degrees));
  Title->SetText(isAccuracyKnown ? Localise("Calibration/accuracy") : "");
  ShowBadges(degrees <= 1 && degrees != 0, degrees >= 1 && degrees <= 2, degrees > 2);
  Object().Get<Graphic>()->SetEnabled(isAccuracyKnown);
}

void AccuracyPanelController::Reset() {
  Value->SetText("");
  Title->SetText("");
  ShowBadges(false, false, false);
  Object().Get<Graphic>()->SetEnabled(false);
}

Colour AccuracyPanelController::GetAccuracyColor(float degrees) {
  constexpr Colour GREEN{0, 1, 0, 1}, YELLOW{1, 0.9215686f, 0.0156863f, 1}, RED{1, 0, 0, 1};
  return degrees <= 1 ? GREEN : degrees < 5 ? YELLOW : RED;
}

void AccuracyPanelController::ShowBadges(bool isGood, bool isAcceptable, bool isPoor) {
  GoodAccuracyBadge->SetActive(isGood);
  AcceptableAccuracyBadge->SetActive(isAcceptable);
  PoorAccuracyBadge->SetActive(isPoor);
}

CompasController::CompasController() : _log(LogManager::GetLogger<CompasController>()) {}

Vector3 CompasController::PositionBelowCamera() const {
  return _cameraTransform->Position() - UP * COMPASS_METRES_BELOW_CAMERA;
}

void CompasController::OnFirstFrame() {
  _cameraTransform = &MainCamera();
  Object().SetPosition(PositionBelowCamera());
}

void CompasController::OnEveryFrame() {
  constexpr float COMPASS_SPEED = 1;  // metres per second
  const Vector3 offsetToTarget = PositionBelowCamera() - Object().Position();
  const float distanceToTarget = glm::length(offsetToTarget),
              maxStep = COMPASS_SPEED * static_cast<float>(CurrentClock().FrameDelta());
  if (distanceToTarget > 0)
    Object().SetPosition(Object().Position() + offsetToTarget * std::min(maxStep / distanceToTarget, 1.0f));
  const auto originRotation = static_cast<float>(SingletonOf<IUserLocationManager>().GetOriginRotation());
  if (originRotation == _rotation) return;
  _rotation = originRotation;
  Object().SetEuler({0, -originRotation, 0});
}

void CompasController::SetCompassState(bool state) {
  Object().FindChild("CompasIcon")->SetActive(state);
  _log->LogInfoFormat("Compas state is : {0} ", state);
}

// Creates a horizontal ring with a needle, and an "N" at the northern end of the needle.
void BuildCompass(SceneObject& root) {
  constexpr float COMPASS_RADIUS = 0.45f, NEEDLE_HALF_WIDTH = 0.07f, LETTER_SIZE = 0.2f;
  constexpr Colour NORTH_COLOUR{0.86f, 0.2f, 0.18f, 1}, SOUTH_COLOUR{0.92f, 0.94f, 0.96f, 1};
  root.Add<CompasController>();
  SceneObject& compassIcon = *SceneObject::Create("CompasIcon", &root);
  MeshData needleMesh{.Positions = {{-NEEDLE_HALF_WIDTH, 0, 0},
                                    {0, 0, COMPASS_RADIUS},
                                    {NEEDLE_HALF_WIDTH, 0, 0},
                                    {NEEDLE_HALF_WIDTH, 0, 0},
                                    {0, 0, -COMPASS_RADIUS},
                                    {-NEEDLE_HALF_WIDTH, 0, 0}},
                      .Colours = {NORTH_COLOUR, NORTH_COLOUR, NORTH_COLOUR, SOUTH_COLOUR, SOUTH_COLOUR, SOUTH_COLOUR}};
  needleMesh.Indices() = {0, 1, 2, 3, 4, 5};
  auto& needleRenderer = compassIcon.Add<MeshRenderer>();
  needleRenderer.SetSharedMesh(std::make_shared<Mesh>(std::move(needleMesh)));
  needleRenderer.SetSharedMaterial(std::make_shared<Material>("VertexColour"));
  SceneObject& compassRing = *SceneObject::Create("Ring", &compassIcon);
  compassRing.SetLocalEuler({90, 0, 0});  // horizontal
  auto& ringRenderer = compassRing.Add<LineRenderer>();
  ringRenderer.UseWorldSpace = false;
  ringRenderer.IsClosed = true;
  ringRenderer.StartWidth = ringRenderer.EndWidth = 0.02f;
  ringRenderer.Align = LineRenderer::Alignment::ObjectPlane;
  for (int degrees = 0; degrees < 360; degrees += 10)
    ringRenderer.Points.push_back(AngleAxis(static_cast<float>(degrees), FORWARD) * Vector3(COMPASS_RADIUS, 0, 0));
  ringRenderer.SetSharedMaterial(std::make_shared<Material>("VertexColour"));
  SceneObject& northLetter = *SceneObject::Create("North", &compassIcon);
  northLetter.SetLocalPosition({0, 0, COMPASS_RADIUS + LETTER_SIZE / 2});
  northLetter.SetLocalEuler({90, 0, 0});
  auto& textRenderer = northLetter.Add<TextRenderer>();
  textRenderer.SetFormat(
      {.Size = LETTER_SIZE, .Style = FontStyle::Bold, .Alignment = TextAlignment::Centre, .Tint = NORTH_COLOUR});
  textRenderer.SetText("N");
}

void ArrowsMovement::OnEnabled() {
  constexpr double UPDATE_SECONDS = 0.15;
  StartTimer("Movement", UPDATE_SECONDS, UPDATE_SECONDS, [this] { Movement(); });
}

void ArrowsMovement::Movement() {
  const float phase = std::fmod(static_cast<float>(CurrentClock().FrameStartedAt()) * Speed, 2 * Max);
  const float arrowOffset = Max - std::abs(phase - Max);  // goes from 0 to Max and back
  const auto setX = [](SceneObject& arrow, float x) {
    arrow.SetLocalPosition({x, arrow.LocalPosition().y, arrow.LocalPosition().z});
  };
  setX(*Left, -1 - arrowOffset);
  setX(*Right, 1 + arrowOffset);
}

}  // namespace plom
