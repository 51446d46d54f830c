// Small components for objects that the user looks at or points at, such as buttons and tooltips.
#pragma once

#include <functional>

#include "BoxCollider.h"
#include "Button.h"
#include "InputSystem.h"
#include "LogManager.h"
#include "RectTransform.h"

namespace plom {

class SimpleFocusHandler : public Component {
 public:
  std::function<void(FocusEvent&)> FocusEntered, FocusExited;
  bool HasFocus() const { return _hasFocus; }
  void OnFocusEnter(FocusEvent& event);
  void OnFocusExit(FocusEvent& event);

 private:
  bool _hasFocus = false;
};

class TextColorizer : public Component {
 public:
  Colour DefaultColor = WHITE, SelectedColor{0, 0.67f, 1, 1};
  void SetHighlighted(bool isHighlighted) const {
    Object().Get<TextGraphic>()->SetTint(isHighlighted ? SelectedColor : DefaultColor);
  }
};

// Finds the point of the scene at which a hand points from a distance. All instances share this point. Hands that touch
// an object are ignored. If several other hands are tracked, the last one in the list counts.
class PointerHitDataProvider : public Component {
 public:
  static bool IsResultAvailable() { return _isPointingAtObject; }  // true if the hand points at an object
  static const Vector3& PointerEndPoint() { return _pointerEndPoint; }
  static const Ref<SceneObject>& PointerHitObject() { return _pointerHitObject; }
  void OnEveryFrame() override;

 private:
  inline static bool _isPointingAtObject = false;
  inline static Vector3 _pointerEndPoint{0};
  inline static Ref<SceneObject> _pointerHitObject;
};

// One second after FocusOn(), shows a text beside the point at which the user's hand points. Needs a
// PointerHitDataProvider in the scene.
class CanvasTooltipController : public Component {
 public:
  static constexpr double TOOLTIP_DELAY = 1;  // seconds
  Ref<SceneObject> Tooltip;
  Vector2 Offset{0};

  void FocusOn(std::string text);
  void FocusOff();
};

// Makes a collider as large as its widget.
class ColliderResizer : public Component {
 public:
  float Z = 0.05f;
  void OnEveryFrame() override;
};

// Moves the object in front of the user when it first appears.
class OnStartObjectSpawner : public Component {
 public:
  static constexpr float MIN_DISTANCE_TO_CAMERA = 1;        // metres; replaces a smaller DistanceToCamera
  bool FacingToUser = true, SetNormalizedDirection = true;  // SetNormalizedDirection ignores the camera's tilt
  float DistanceToCamera = 0.5f, HeightOffset = -0.1f;      // metres
  void Respawn() const;
  void OnFirstFrame() override { Respawn(); }
};

// Shows the background of a disabled button in another colour.
class PressableButtonUIWrapper : public Component {
 public:
  Colour DisabledButtonColor{0.5f, 0.5f, 0.5f, 1};
  Ref<Graphic> ButtonBackgroundGraphic;

  bool IsBackgroundExists() const { return static_cast<bool>(ButtonBackgroundGraphic); }
  void ChangeVisual(bool isInteractableVisual) const;
  void SetEnabled(bool state) const;
  void OnCreated() override;

 private:
  MaterialPtr _defaultButtonMaterial, _disabledButtonMaterial;
};

// A button that has a highlighted plate and a visible label only while it has the focus.
class PressableButtonWithNonPersistentBorder : public Component {
 public:
  Ref<Graphic> PlateImage;
  MaterialPtr DefaultStateMaterial;
  Ref<SceneObject> SeeItSayItLabel;
  Event<> OnButtonFocusEnter, OnButtonFocusExit;

  void OnFocusEnter(FocusEvent& event) { HandleFocusChange(event, true); }
  void OnFocusExit(FocusEvent& event) { HandleFocusChange(event, false); }
  void OnCreated() override;
  void OnDisabled() override { Show(false); }

 private:
  void HandleFocusChange(FocusEvent& event, bool hasFocus);
  void Show(bool hasFocus) const;
  MaterialPtr _plateMaterial;
};

}  // namespace plom
