// Buttons for the steps of the calibration, in portrait and landscape.
#pragma once

#include "ApplicationOptions.h"
#include "Button.h"
#include "CalibrationState.h"

namespace plom {

// Finds the buttons of a group by their names.
class BreadcrumbFinder : public Component {
 public:
  Ref<SceneObject> ButtonsContainer;

  // Throws std::invalid_argument if there is no button with this name.
  SceneObject& GetButton(const std::string& buttonName) const;
  template <class T>
  T& GetComponentFromButton(const std::string& buttonName) const {
    return *GetButton(buttonName).Get<T>();
  }
};

// The button that switches from the walk to turning the map by hand. In portrait, it is larger and in the middle while
// the walk waits for the receiver.
class IPlomCalibrationButtonController {
 public:
  virtual ~IPlomCalibrationButtonController() = default;
  virtual void SetActive(bool state) = 0;
  virtual void UseDefaultPosition(bool isDefault) = 0;
};

class LandscapePlomCalibrationButtonController : public Component, public IPlomCalibrationButtonController {
 public:
  void SetActive(bool state) override { Object().SetActive(state); }
  void UseDefaultPosition(bool) override { Object().SetActive(true); }
};

class PortraitPlomCalibrationButtonController : public Component, public IPlomCalibrationButtonController {
 public:
  Ref<SceneObject> ButtonInDefaultPosition, ButtonInCustomPosition;

  void SetActive(bool state) override { ButtonInCurrentPosition().SetActive(state); }
  void UseDefaultPosition(bool isDefault) override;

 private:
  SceneObject& ButtonInCurrentPosition() const {
    return _isButtonInDefaultPosition ? *ButtonInDefaultPosition : *ButtonInCustomPosition;
  }
  bool _isButtonInDefaultPosition = true;
};

class ToolbarOrientationAdapter : public Component {
 public:
  Ref<SceneObject> DoneButton, NextButton, BackToLocationCalibrationButton;
  Ref<BreadcrumbFinder> PositionStepButtons, DirectionStepButtons;

  void Show() { Object().SetActive(true); }
  void Hide() { Object().SetActive(false); }
  void ToPositionCalibration();
  void ToPlomDirectionCalibration(GnssMode currentMode);
  void ToWalkDirectionCalibration();
  void SetDirectionButtonsState(DirectionCalibration method);  // shows the button that switches to the other method
  void ShowBackToLocationCalibrationButton(bool isVisible) { BackToLocationCalibrationButton->SetActive(isVisible); }
  bool IsBackToPositionButtonActive() const { return BackToLocationCalibrationButton->IsActiveSelf(); }
  // Moves the turn-map button: to its default position, or to the middle (only in portrait).
  void SetPlomCalibrationPosition(bool isDefaultPosition);
  bool IsTurnMapButtonAtDefaultPosition() const { return _isDefaultPosition; }

 private:
  void ShowButtons(bool hasDone, bool hasNext, bool hasPositionButtons, bool hasDirectionButtons);
  IPlomCalibrationButtonController& TurnMapButton() const;

  bool _isDefaultPosition = true;
};

class ToolbarVisualAdapter : public Component {
 public:
  Ref<ToolbarOrientationAdapter> PortraitToolbar, LandscapeToolbar;
  GnssMode CurrentGnssMode = GnssMode::Internal;

  void SwitchOrientation(bool isPortrait);
  void AdaptToCalibrationState(CalibrationState state, bool isPortrait);
  void ShowBackToLocationCalibrationButton(bool isVisible);
  void SetDirectionDetectorState(bool isDetecting);  // false while the walk waits for the receiver

 private:
  Ref<ToolbarOrientationAdapter> _currentActiveMenu;
  CalibrationState _currentState = CalibrationState::Position;
};

}  // namespace plom
