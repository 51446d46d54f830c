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

void AccuracyPanelController::SetAccuracy(float value) {
  const bool isVisible = std::isfinite(value) && value != 0;
  // Rounds halves to even.
  Value->SetText(isVisible ? NumberForUser(std::nearbyint(value * 10) / 10, 0, 1) + "º" : "");
  Value->SetTint(GetAccuracyColor(value));
  Title->SetText(isVisible ? Localise("Calibration/accuracy") : "");
  ShowBadges(value <= 1 && value != 0, value >= 1 && value <= 2, value > 2);
  Object().Get<Graphic>()->SetEnabled(isVisible);
}

void AccuracyPanelController::Reset() {
  Value->SetText("");
  Title->SetText("");
  ShowBadges(false, false, false);
  Object().Get<Graphic>()->SetEnabled(false);
}

Colour AccuracyPanelController::GetAccuracyColor(float value) {
  constexpr Colour GREEN{0, 1, 0, 1}, YELLOW{1, 0.9215686f, 0.0156863f, 1}, RED{1, 0, 0, 1};
  return value <= 1 ? GREEN : value < 5 ? YELLOW : RED;
}

void AccuracyPanelController::ShowBadges(bool isGood, bool isAcceptable, bool isPoor) {
  GoodAccuracy->SetActive(isGood);
  AcceptableAccuracy->SetActive(isAcceptable);
  PoorAccuracy->SetActive(isPoor);
}

CompasController::CompasController() : _log(LogManager::GetLogger<CompasController>()) {}

Vector3 CompasController::TargetPosition() const { return _cameraTransform->Position() - UP * METRES_BELOW_CAMERA; }

void CompasController::OnFirstFrame() {
  _cameraTransform = &MainCamera();
  Object().SetPosition(TargetPosition());
}

void CompasController::OnEveryFrame() {
  constexpr float METRES_PER_SECOND = 1;
  const Vector3 offset = TargetPosition() - Object().Position();
  const float distance = glm::length(offset),
              maxStep = METRES_PER_SECOND * static_cast<float>(CurrentClock().FrameDelta());
  if (distance > 0) Object().SetPosition(Object().Position() + offset * std::min(maxStep / distance, 1.0f));
  const auto rotation = static_cast<float>(SingletonOf<IUserLocationManager>().GetOriginRotation());
  if (rotation == _rotation) return;
  _rotation = rotation;
  Object().SetEuler({0, -rotation, 0});
}

void CompasController::SetCompassState(bool state) {
  Object().FindChild("CompasIcon")->SetActive(state);
  _log->LogInfoFormat("Compas state is : {0} ", state);
}

// A horizontal ring with a needle, and an "N" at its northern end.
void BuildCompass(SceneObject& root) {
  constexpr float RADIUS = 0.45f, HALF_WIDTH = 0.07f, LETTER_SIZE = 0.2f;
  constexpr Colour NORTH{0.86f, 0.2f, 0.18f, 1}, SOUTH{0.92f, 0.94f, 0.96f, 1};
  root.Add<CompasController>();
  SceneObject& icon = *SceneObject::Create("CompasIcon", &root);
  MeshData needle{.Positions = {{-HALF_WIDTH, 0, 0},
                                {0, 0, RADIUS},
                                {HALF_WIDTH, 0, 0},
                                {HALF_WIDTH, 0, 0},
                                {0, 0, -RADIUS},
                                {-HALF_WIDTH, 0, 0}},
                  .Colours = {NORTH, NORTH, NORTH, SOUTH, SOUTH, SOUTH}};
  needle.Indices() = {0, 1, 2, 3, 4, 5};
  auto& shape = icon.Add<MeshRenderer>();
  shape.SetSharedMesh(std::make_shared<Mesh>(std::move(needle)));
  shape.SetSharedMaterial(std::make_shared<Material>("VertexColour"));
  SceneObject& ring = *SceneObject::Create("Ring", &icon);
  ring.SetLocalEuler({90, 0, 0});  // horizontal
  auto& circle = ring.Add<LineRenderer>();
  circle.UseWorldSpace = false;
  circle.Loop = true;
  circle.StartWidth = circle.EndWidth = 0.02f;
  circle.Align = LineRenderer::Alignment::ObjectPlane;
  for (int degrees = 0; degrees < 360; degrees += 10)
    circle.Points.push_back(AngleAxis(static_cast<float>(degrees), FORWARD) * Vector3(RADIUS, 0, 0));
  circle.SetSharedMaterial(std::make_shared<Material>("VertexColour"));
  SceneObject& letter = *SceneObject::Create("North", &icon);
  letter.SetLocalPosition({0, 0, RADIUS + LETTER_SIZE / 2});
  letter.SetLocalEuler({90, 0, 0});
  auto& text = letter.Add<TextRenderer>();
  text.SetFormat({.Size = LETTER_SIZE, .Style = FontStyle::Bold, .Alignment = TextAlignment::Centre, .Tint = NORTH});
  text.SetText("N");
}

void ArrowsMovement::OnEnabled() {
  constexpr double SECONDS = 0.15;
  StartTimer("Movement", SECONDS, SECONDS, [this] { Movement(); });
}

void ArrowsMovement::Movement() {
  const float phase = std::fmod(static_cast<float>(CurrentClock().FrameSeconds()) * Speed, 2 * Max);
  const float offset = Max - std::abs(phase - Max);  // goes from 0 to Max and back
  const auto setX = [](SceneObject& arrow, float x) {
    arrow.SetLocalPosition({x, arrow.LocalPosition().y, arrow.LocalPosition().z});
  };
  setX(*Left, -1 - offset);
  setX(*Right, 1 + offset);
}

}  // namespace plom
