/*
 * Small components for focus, pointing and buttons. The pointer provider stores the latest hit
 * each frame, and the tooltip reads it when its delay is over. The button components prepare their
 * materials in OnCreated() and afterwards only switch between them, so OnCreated() must run before
 * a change of state.
 */
#include "FocusHelpers.h"

#include "Camera.h"
#include "Scene.h"

namespace plom {

void SimpleFocusHandler::OnFocusEnter(FocusEvent& event) {
  // The callback runs before the flag changes, so during it _hasFocus still has its old value.
  if (FocusEntered) FocusEntered(event);
  _hasFocus = true;
}

void SimpleFocusHandler::OnFocusExit(FocusEvent& event) {
  if (FocusExited) FocusExited(event);
  _hasFocus = false;
}

void PointerHitDataProvider::OnEveryFrame() {
  const auto* inputSystem = FindComponent<IInputSystem>();
  if (!inputSystem) return;
  for (const HandPointer& handPointer : inputSystem->HandPointers()) {
    // A pointer that touches an object leaves the stored result alone. Among the others, the last
    // one in the list decides the flag. A miss clears only the flag and keeps the previous end
    // point and object.
    if (handPointer.IsTouchingObject) continue;
    _isPointingAtObject = handPointer.Hit.has_value();
    if (!handPointer.Hit) continue;
    _pointerEndPoint = handPointer.Hit->WorldPoint;
    _pointerHitObject = handPointer.Hit->HitObject;
  }
}

void CanvasTooltipController::FocusOn(std::string text) {
  // The text is moved into the timer's callback because it must outlive this call. The hit is read
  // when the timer fires, so the tooltip appears where the user points then, not where the focus
  // began.
  StartTimer("show", TOOLTIP_DELAY, [this, text = std::move(text)] {
    if (!PointerHitDataProvider::IsResultAvailable()) return;
    Tooltip->GetInChildren<TextGraphic>(true)->SetText(text);
    Tooltip->SetActive(true);
    Tooltip->SetLocalPosition(Object().ToLocal(PointerHitDataProvider::PointerEndPoint()) + Vector3(Offset, 0));
  });
}

void CanvasTooltipController::FocusOff() {
  // Without this, a tooltip still waiting for its delay would appear after the focus has gone.
  CancelTimer("show");
  Tooltip->GetInChildren<TextGraphic>(true)->SetText("");
  Tooltip->SetActive(false);
}

void ColliderResizer::OnEveryFrame() {
  const auto* rectangle = Object().Get<RectTransform>();
  const Vector2 size = rectangle ? rectangle->Size() : Vector2(Object().LocalScale());
  Object().Get<BoxCollider>()->Size = Vector3(size, Z);
}

void OnStartObjectSpawner::Respawn() const {
  const SceneObject& camera = Camera::Main()->Object();
  Vector3 viewDirection = camera.Forward();
  if (SetNormalizedDirection) viewDirection.y = 0;
  // The distance never falls below the minimum: a smaller DistanceToCamera is raised to it.
  const float distance = std::max(DistanceToCamera, MIN_DISTANCE_TO_CAMERA);
  Object().SetPosition(camera.Position() + viewDirection * distance + UP * HeightOffset);
  if (!FacingToUser) return;
  Vector3 directionFromCamera = Object().Position() - camera.Position();
  if (SetNormalizedDirection) directionFromCamera.y = 0;
  Object().SetRotation(LookRotation(directionFromCamera));
}

void PressableButtonUIWrapper::OnCreated() {
  if (!ButtonBackgroundGraphic || !ButtonBackgroundGraphic->CustomMaterial()) return;
  _defaultButtonMaterial = ButtonBackgroundGraphic->CustomMaterial();
  // The colour is changed on a copy, so the default material keeps its own colour.
  _disabledButtonMaterial = std::make_shared<Material>(*_defaultButtonMaterial);
  _disabledButtonMaterial->SetMainColour(DisabledButtonColor);
}

void PressableButtonUIWrapper::ChangeVisual(bool isInteractableVisual) const {
  if (!IsBackgroundExists() || !_disabledButtonMaterial)
    return LogManager::GetLogger<PressableButtonUIWrapper>()->LogError(
        "PressableButtonUIWrapper: You try to change visual before initialization or button hasn`t background");
  ButtonBackgroundGraphic->SetCustomMaterial(isInteractableVisual ? _defaultButtonMaterial : _disabledButtonMaterial);
}

void PressableButtonUIWrapper::SetEnabled(bool state) const {
  // Without a background this only logs an error, and the button's interactable state is still set
  // below.
  ChangeVisual(state);
  Object().Get<Button>()->SetInteractable(state);
}

void PressableButtonWithNonPersistentBorder::OnCreated() {
  // Must be read before Show(false), which can replace the material on the image. Show() needs it
  // to restore the focused look.
  _plateMaterial = PlateImage->CustomMaterial();
  Show(false);
}

void PressableButtonWithNonPersistentBorder::HandleFocusChange(FocusEvent& event, bool hasFocus) {
  if (event.IsHandled) return;
  Show(hasFocus);
  (hasFocus ? OnButtonFocusEnter : OnButtonFocusExit).Invoke();
  // Marks the event so that a handler with the same check at its start ignores it.
  event.IsHandled = true;
}

void PressableButtonWithNonPersistentBorder::Show(bool hasFocus) const {
  if (_plateMaterial) PlateImage->SetCustomMaterial(hasFocus ? _plateMaterial : DefaultStateMaterial);
  if (SeeItSayItLabel) SeeItSayItLabel->SetActive(hasFocus);
}

}  // namespace plom
