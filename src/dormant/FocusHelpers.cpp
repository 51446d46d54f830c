#include "FocusHelpers.h"

#include "Camera.h"
#include "Scene.h"

namespace plom {

void SimpleFocusHandler::OnFocusEnter(FocusEvent& event) {
  if (FocusEntered) FocusEntered(event);
  _hasFocus = true;
}

void SimpleFocusHandler::OnFocusExit(FocusEvent& event) {
  if (FocusExited) FocusExited(event);
  _hasFocus = false;
}

void PointerHitDataProvider::OnEveryFrame() {
  const auto* input = FindComponent<IInputSystem>();
  if (!input) return;
  for (const HandPointer& pointer : input->HandPointers()) {
    if (pointer.IsNear) continue;
    _isResultAvailable = pointer.Hit.has_value();
    if (!pointer.Hit) continue;
    _pointerEndPoint = pointer.Hit->WorldPoint;
    _pointerHitObject = pointer.Hit->Target;
  }
}

void CanvasTooltipController::FocusOn(std::string text) {
  StartTimer("show", TOOLTIP_DELAY, [this, text = std::move(text)] {
    if (!PointerHitDataProvider::IsResultAvailable()) return;
    Tooltip->GetInChildren<TextGraphic>(true)->SetText(text);
    Tooltip->SetActive(true);
    Tooltip->SetLocalPosition(Object().ToLocal(PointerHitDataProvider::PointerEndPoint()) + Vector3(Offset, 0));
  });
}

void CanvasTooltipController::FocusOff() {
  CancelTimer("show");
  Tooltip->GetInChildren<TextGraphic>(true)->SetText("");
  Tooltip->SetActive(false);
}

void ColliderResizer::OnEveryFrame() {
  const auto* rect = Object().Get<RectTransform>();
  const Vector2 size = rect ? rect->Size() : Vector2(Object().LocalScale());
  Object().Get<BoxCollider>()->Size = Vector3(size, Z);
}

void OnStartObjectSpawner::Respawn() const {
  const SceneObject& camera = Camera::Main()->Object();
  Vector3 direction = camera.Forward();
  if (SetNormalizedDirection) direction.y = 0;
  const float distance = std::max(DistanceToCamera, MINIMUM_DISTANCE);
  Object().SetPosition(camera.Position() + direction * distance + UP * HeightOffset);
  if (!FacingToUser) return;
  Vector3 fromCamera = Object().Position() - camera.Position();
  if (SetNormalizedDirection) fromCamera.y = 0;
  Object().SetRotation(LookRotation(fromCamera));
}

void PressableButtonUIWrapper::OnCreated() {
  if (!ButtonBackgroundGraphic || !ButtonBackgroundGraphic->CustomMaterial()) return;
  _defaultButtonMaterial = ButtonBackgroundGraphic->CustomMaterial();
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
  ChangeVisual(state);
  Object().Get<Button>()->SetInteractable(state);
}

void PressableButtonWithNonPersistentBorder::OnCreated() {
  _plateMaterial = HighlightPlateImage->CustomMaterial();
  Show(false);
}

void PressableButtonWithNonPersistentBorder::ChangeFocus(FocusEvent& event, bool hasFocus) {
  if (event.IsUsed) return;
  Show(hasFocus);
  (hasFocus ? OnButtonFocusEnter : OnButtonFocusExit).Invoke();
  event.IsUsed = true;
}

void PressableButtonWithNonPersistentBorder::Show(bool hasFocus) const {
  if (_plateMaterial) HighlightPlateImage->SetCustomMaterial(hasFocus ? _plateMaterial : DefaultStateMaterial);
  if (SeeItSayItLabel) SeeItSayItLabel->SetActive(hasFocus);
}

}  // namespace plom
