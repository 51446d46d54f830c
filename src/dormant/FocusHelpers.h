// Small things that follow the user's focus, and others that stand in the scene beside him.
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

// Where the far pointer of a tracked hand hits the scene; the last one counts, for everybody.
class PointerHitDataProvider : public Component {
 public:
  static bool IsResultAvailable() { return _isResultAvailable; }
  static const Vector3& PointerEndPoint() { return _pointerEndPoint; }
  static const Ref<SceneObject>& PointerHitObject() { return _pointerHitObject; }
  void OnEveryFrame() override;

 private:
  inline static bool _isResultAvailable = false;
  inline static Vector3 _pointerEndPoint{0};
  inline static Ref<SceneObject> _pointerHitObject;
};

// A text beside the pointer, a second after the focus has come.
class CanvasTooltipController : public Component {
 public:
  static constexpr double TOOLTIP_DELAY = 1;  // seconds
  Ref<SceneObject> Tooltip;
  Vector2 Offset{0};

  void FocusOn(std::string text);
  void FocusOff();
};

// Keeps a collider as large as its widget.
class ColliderResizer : public Component {
 public:
  float Z = 0.05f;
  void OnEveryFrame() override;
};

// Stands before the user when it appears.
class OnStartObjectSpawner : public Component {
 public:
  static constexpr float MINIMUM_DISTANCE = 1;  // metres, as the next
  bool FacingToUser = true, SetNormalizedDirection = true;
  float DistanceToCamera = 0.5f, HeightOffset = -0.1f;
  void Respawn() const;
  void OnFirstFrame() override { Respawn(); }
};

// Shows whether a button can be pressed by the material of its background.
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

// Its plate and its label show while it has the focus.
class PressableButtonWithNonPersistentBorder : public Component {
 public:
  Ref<Graphic> HighlightPlateImage;
  MaterialPtr DefaultStateMaterial;
  Ref<SceneObject> SeeItSayItLabel;
  Event<> OnButtonFocusEnter, OnButtonFocusExit;

  void OnFocusEnter(FocusEvent& event) { ChangeFocus(event, true); }
  void OnFocusExit(FocusEvent& event) { ChangeFocus(event, false); }
  void OnCreated() override;
  void OnDisabled() override { Show(false); }

 private:
  void ChangeFocus(FocusEvent& event, bool hasFocus);
  void Show(bool hasFocus) const;
  MaterialPtr _plateMaterial;
};

}  // namespace plom
