/*
 * Draws the walking path into the scene and keeps it in step with the camera by four timers until
 * Reset(). ShowPath() fixes the start and end points from the camera's pose at that moment. The
 * timer callbacks then compare the live camera with these points: the angle to the end gives the
 * colour, and the distance from the start decides when EndPathEvent is raised. Init() has to set
 * the length before ShowPath(), because the strip, the end point and the text's scale depend on
 * it. Strip and text are created by the first ShowPath() and reused by later ones.
 */
#include "WorldDirectionCalibrationVisualizatorController.h"

#include "Localisation.h"
#include "RectTransform.h"
#include "Renderer.h"
#include "SceneExtensions.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr float EYE_HEIGHT = 1.65f, PATH_WIDTH = 0.35f, HINT_HEIGHT = 1.5f, HINT_SIZE = 0.9f;  // metres
constexpr Colour GOOD_DIRECTION_COLOUR{0.4f, 0.8f, 0.2f, 0.85f}, BAD_DIRECTION_COLOUR{0.933f, 0.067f, 0.133f, 0.85f};
// ShowPath() picks these names by index and Reset() cancels them all, so a new timer needs its
// name here.
constexpr std::array TIMER_NAMES{"ValidDirection", "CheckDistance", "RotationArrow2D", "RotationHint"};

}  // namespace

void WorldDirectionCalibrationVisualizatorController::OnCreated() {
  _camera = Camera::Main();
  Arrow2d->Object().SetActive(false);
}

void WorldDirectionCalibrationVisualizatorController::OnDestroyed() {
  // Strip and text were added to the scene's root, not to this component's object, so they are
  // destroyed separately.
  Destroy(_straight);
  if (_hintMeshText) Destroy(Ref<SceneObject>(&_hintMeshText->Object()));
}

void WorldDirectionCalibrationVisualizatorController::ShowPath() {
  // Must run first: it computes _endPath, above which CreateHint() places the text. The callbacks
  // use both objects without a check, so both must exist before the timers start.
  BuildLine();
  CreateHint();
  const auto callRepeatedly = [this](const char* name, double seconds, auto action) {
    StartTimer(name, seconds, seconds, [this, action] { (this->*action)(); });
  };
  using Self = WorldDirectionCalibrationVisualizatorController;
  callRepeatedly(TIMER_NAMES[0], 0.5, &Self::ValidDirection);
  callRepeatedly(TIMER_NAMES[1], 0.25, &Self::CheckDistance);
  callRepeatedly(TIMER_NAMES[2], 0.03, &Self::RotationArrow2D);
  callRepeatedly(TIMER_NAMES[3], 0.1, &Self::RotationHint);
  // Sets colour, visibility, rotation and scale at once instead of leaving the previous ones until
  // the first ticks.
  ValidDirection();
  RotationHint();
}

void WorldDirectionCalibrationVisualizatorController::BuildLine() {
  _startCameraPosition = _camera->Object().Position();
  // The ground is taken to be 1.65 m below the camera, at whatever height the phone is really
  // held.
  const Vector3 pathStart = _startCameraPosition - UP * EYE_HEIGHT,
                pathVector = _camera->Object().HorizontalForward() * _length;
  _endPath = pathStart + pathVector;
  if (!_straight) {
    _straight = SceneObject::Create("WalkingPath");
    AddToRoot(*_straight);
    auto& stripRenderer = _straight->Add<MeshRenderer>();
    stripRenderer.SetSharedMesh(QuadMesh());
    stripRenderer.SetSharedMaterial(std::make_shared<Material>("Highlight"));
    stripRenderer.OwnMaterial().SetRenderQueue(QUEUE_TRANSPARENT);
  }
  _straight->SetActive(true);
  _straight->SetEuler({90, _camera->Object().Heading(), 90});  // horizontal, with its x axis along the path
  _straight->SetPosition(pathStart + pathVector / 2.0f);
  _straight->SetLocalScale({_length, PATH_WIDTH, 1});
  Arrow2d->Object().SetActive(true);
}

void WorldDirectionCalibrationVisualizatorController::CreateHint() {
  if (!_hintMeshText) {
    const auto hintObject = SceneObject::Create("WalkingHint");
    AddToRoot(*hintObject);
    _hintMeshText = &hintObject->Add<TextRenderer>();
    _hintMeshText->SetFormat(
        {.Size = HINT_SIZE, .Style = FontStyle::Bold, .Alignment = TextAlignment::Centre, .Tint = WHITE});
  }
  _hintMeshText->SetText(Localise("WalkDirectionDetector/walk_here"));
  _hintMeshText->Object().SetPosition(_endPath + UP * HINT_HEIGHT);
  _hintMeshText->Object().SetActive(true);
}

// Turns the text towards the user, and scales it so that it looks equally large from any distance.
void WorldDirectionCalibrationVisualizatorController::RotationHint() const {
  const Vector3 cameraToHint = SkipY(_hintMeshText->Object().Position() - _camera->Object().Position());
  // Exactly above or below the text there is no horizontal direction to turn to, so the last
  // rotation and scale stay.
  if (cameraToHint == Vector3(0)) return;
  _hintMeshText->Object().SetRotation(LookRotation(cameraToHint));
  // With a length of 30 m the scale is 1 at the start of the path and 0.5 when 15 m are left.
  _hintMeshText->Object().SetLocalScale(Vector3(glm::length(cameraToHint) / _length));
}

void WorldDirectionCalibrationVisualizatorController::RotationArrow2D() const {
  const Vector3 projectedPathEnd = _camera->WorldToScreen(_endPath);
  // For a point behind the camera, WorldToScreen() returns the opposite side of the screen.
  const Vector2 pathEndOnScreen =
      projectedPathEnd.z < 0 ? _camera->SizeInPixels() - Vector2(projectedPathEnd) : Vector2(projectedPathEnd);
  const Vector2 arrowDirection = pathEndOnScreen - RectOf(Arrow2d->Object()).ScreenRectangle().Centre();
  // A direction straight down has the angle -90, and there the arrow needs rotation 0, hence + 90.
  Arrow2d->Object().SetLocalEuler({0, 0, glm::degrees(std::atan2(arrowDirection.y, arrowDirection.x)) + 90});
  Arrow2d->Invalidate();
}

float WorldDirectionCalibrationVisualizatorController::GetAngleOffset() const {
  // Measured from where the user is now, not from the start. Someone who steps 3 m aside at the
  // start of a 30 m path and still looks parallel to it is off by atan(3 / 30), about 5.7 degrees.
  return AngleBetween(SkipY(_endPath - _camera->Object().Position()), _camera->Object().HorizontalForward());
}

Colour WorldDirectionCalibrationVisualizatorController::GetDirectionColor() const {
  // An offset of 6 degrees gives 6 / 15, a mix with 40% red.
  return Mix(GOOD_DIRECTION_COLOUR, BAD_DIRECTION_COLOUR,
             std::clamp(GetAngleOffset() / ERROR_CAMERA_ANGLE, 0.0f, 1.0f));
}

float WorldDirectionCalibrationVisualizatorController::WalkedMetres() const {
  // Horizontal distance from the start in a straight line and in any direction: detours do not add
  // up, and walking back reduces it.
  return glm::length(SkipY(_camera->Object().Position() - _startCameraPosition));
}

// Colours the strip and the arrow by the camera's heading. Hides the text while the user walks along the path.
void WorldDirectionCalibrationVisualizatorController::ValidDirection() {
  constexpr float MAX_ANGLE_OFFSET = 8, MIN_WALKED_METRES = 2;
  const Colour colour = GetDirectionColor();
  Arrow2d->SetTint(colour);
  _straight->Get<MeshRenderer>()->OwnMaterial().SetMainColour(colour);
  const bool isWalkingOnPath = GetAngleOffset() < MAX_ANGLE_OFFSET && WalkedMetres() >= MIN_WALKED_METRES;
  _hintMeshText->Object().SetActive(!isWalkingOnPath);
}

void WorldDirectionCalibrationVisualizatorController::CheckDistance() {
  // Raised again at each tick while the user stays beyond the length, until Reset() cancels the
  // timer.
  if (WalkedMetres() >= _length) EndPathEvent.Invoke();
}

void WorldDirectionCalibrationVisualizatorController::SetAccuracy(float degrees) {
  // An infinite or NaN accuracy hides the panel instead of being displayed.
  Accuracy->Object().SetActive(std::isfinite(degrees));
  if (std::isfinite(degrees)) Accuracy->SetAccuracy(degrees);
}

void WorldDirectionCalibrationVisualizatorController::Reset() {
  // A later tick of ValidDirection() could show the text again, so the timers have to stop as
  // well.
  for (const char* timerName : TIMER_NAMES) CancelTimer(timerName);
  Accuracy->Reset();
  if (_straight) _straight->SetActive(false);
  if (_hintMeshText) _hintMeshText->Object().SetActive(false);
  _endPath = Vector3(0);
  Arrow2d->Object().SetActive(false);
}

}  // namespace plom
