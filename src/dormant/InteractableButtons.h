// Buttons that react to focus, to a click and to the spoken word "Select". Their graphics ignore touches: a collider
// receives the clicks.
#pragma once

#include "Graphics2d.h"
#include "InputSystem.h"

namespace plom {

// Raises events when an object gets or loses the user's focus.
class Focusable : public Component {
 public:
  // With pointer input, one of the two is null: entering sets only NewFocusedObject, leaving only
  // PreviousFocusedObject.
  Ref<SceneObject> NewFocusedObject, PreviousFocusedObject;
  // Order for each change: OnBeforeFocusChanged, then the enter or the exit event, then
  // OnFocusChange.
  Event<> OnFocusEnterEvent, OnFocusExitEvent, OnBeforeFocusChanged, OnFocusChange;

  bool HasFocus() const { return _hasFocus; }
  void OnFocusEnter(const FocusEvent& event) { HandleFocusChange(event, true); }
  void OnFocusExit(const FocusEvent& event) { HandleFocusChange(event, false); }

  void OnCreated() override;

 private:
  void HandleFocusChange(const FocusEvent& event, bool hasFocus);
  bool _hasFocus = false;
};

// A frame slightly larger than its target. The target size is read once, on creation; after a
// later change, call SetBorderSize.
class Border : public Component {
 public:
  float TargetWidth = 100, TargetHeight = 100, BorderSize = 2;
  Ref<Graphic> BorderGraphic;
  Colour BorderColor{0, 1, 1, 1}, DisabledBorderColor{0, 0.2f, 0.3f, 1};

  void SetBorderSize(float width, float height);
  void UpdateBorderState(bool isInteractable) const;
  void OnCreated() override { SetBorderSize(TargetWidth, TargetHeight); }
};

class IFocusableButton {
 public:
  virtual ~IFocusableButton() = default;
  virtual bool IsInteractable() const = 0;
  virtual void SetEnabled(bool isInteractable) = 0;
  virtual void HighlightObject() = 0;
  virtual void UndoHighlight() = 0;
};

// For buttons that can stay highlighted without the focus, for instance to mark a current choice.
class IHighlightableButton {
 public:
  virtual ~IHighlightableButton() = default;
  virtual bool IsHighlighting() const = 0;
  virtual void SetHighlightingState(bool isAlwaysHighlighted) = 0;
};

// Holds the behaviour that the buttons below share; the protected constructor allows it only as a
// base class. A derived class that overrides OnCreated() must call the inherited one, which
// connects focus and taps.
class BaseInteractableButton : public Component, public IFocusableButton, public ISpeechHandler {
 public:
  // The numbers serve as indices of the colours in UpdateButtonState, so change both together.
  enum class ButtonState { Normal, Highlighted, Pressed, Disabled };

  Ref<Graphic> TargetGraphic;  // gets the colour of the button's state
  // Entries mustn't be null. They change colour only if TargetGraphic is set.
  std::vector<Ref<Graphic>> AdditionalIcons;
  Colour NormalColor{0, 0.25f, 0.4f, 1}, HighlightedColor{0, 0.45f, 0.75f, 1}, PressedColor{0, 0.6f, 0.95f, 1},
      DisabledColor{0, 0.12f, 0.18f, 1};
  Colour IconColor = WHITE, DisabledIconColor{0.5f, 0.5f, 0.5f, 1};
  double HighlightingTime = 0.3;  // seconds for which a clicked button has PressedColor
  // If it is null, OnCreated() uses or adds one on the button's own object. Assign another one
  // earlier to follow the focus of a different object.
  Ref<Focusable> FocusableComponent;
  Ref<Border> BorderComponent;  // may be null
  // Raised by taps and by the spoken command.
  Event<> OnClick;

  void Click();
  void OnSpeechKeywordRecognized(SpeechEvent& event) override;  // also works while the button is disabled
  bool IsInteractable() const override { return _isInteractable; }
  void SetEnabled(bool isInteractable) override;
  void HighlightObject() override { UpdateButtonState(ButtonState::Highlighted); }
  void UndoHighlight() override { UpdateButtonState(ButtonState::Normal); }
  void UpdateButtonState(ButtonState newState);

  void OnCreated() override;
  // Replaces a highlighted or pressed colour that may remain from before the object was disabled.
  void OnEnabled() override { UpdateButtonState(ButtonState::Normal); }

 protected:
  BaseInteractableButton() = default;
  // UpdateButtonState asks this on each change; true replaces every state except Disabled with
  // Highlighted.
  virtual bool IsAlwaysHighlighted() const { return false; }

 private:
  void FlashPressedColour();
  bool _isInteractable = true;
};

class SimpleInteractableButton : public BaseInteractableButton {
 public:
  void UpdateButtonWidth(float width) const;
  void UpdateButtonHeight(float height) const;
};

class HighlightableButton : public BaseInteractableButton, public IHighlightableButton {
 public:
  bool IsHighlighting() const override { return _isAlwaysHighlighted; }
  void SetHighlightingState(bool isAlwaysHighlighted) override;

 protected:
  // Gives the base class the same flag that IsHighlighting() shows to callers.
  bool IsAlwaysHighlighted() const override { return _isAlwaysHighlighted; }

 private:
  bool _isAlwaysHighlighted = false;
};

class FullInteractableButton : public HighlightableButton {
 public:
  // Read once in OnCreated(), so later changes don't resize the icon.
  float IconScale = 0.5f;
  Ref<Graphic> IconGraphic;     // may be null
  Ref<TextGraphic> ButtonName;  // may be null

  void SetButtonName(std::string newName) const;
  void OnCreated() override;
};

}  // namespace plom
