// The buttons of the calibration's steps, upright and lying.
#pragma once

#include "ApplicationOptions.h"
#include "Button.h"
#include "CalibrationState.h"

namespace plom {

// A group of buttons, found by their names.
class BreadcrumbFinder : public Component {
 public:
  Ref<SceneObject> ButtonsContainer;

  // std::invalid_argument for a name that no button has.
  SceneObject& GetButton(const std::string& buttonName) const;
  template <class T>
  T& GetComponentFromButton(const std::string& buttonName) const {
    return *GetButton(buttonName).Get<T>();
  }
};

// The way from the walk to turning the map by hand. While there is nothing to walk for yet, it is offered in a place of
// its own.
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

  void SetActive(bool state) override { Used().SetActive(state); }
  void UseDefaultPosition(bool isDefault) override;

 private:
  SceneObject& Used() const { return _isDefault ? *ButtonInDefaultPosition : *ButtonInCustomPosition; }
  bool _isDefault = true;
};

class ToolbarOrientationAdapter : public Component {
 public:
  Ref<SceneObject> DoneButton, NextButton, BackToLocationCalibrationButton;
  Ref<BreadcrumbFinder> PositionBreadcrumb, DirectionBreadcrumb;

  void Show() { Object().SetActive(true); }
  void Hide() { Object().SetActive(false); }
  void ToPositionCalibration();
  void ToPlomDirectionCalibration(GnssMode currentMode);
  void ToWalkDirectionCalibration();
  void SetDirectionButtonsState(DirectionCalibration method);  // offers the other one
  void ShowBackToLocationCalibrationButton(bool isShown) { BackToLocationCalibrationButton->SetActive(isShown); }
  bool IsBackToPositionButtonActive() const { return BackToLocationCalibrationButton->IsActiveSelf(); }
  void SetPlomCalibrationPosition(bool isDefaultPosition);
  bool IsDefaultPosition() const { return _isDefaultPosition; }

 private:
  void ShowStep(bool hasDone, bool hasNext, bool hasPositionButtons, bool hasDirectionButtons);
  IPlomCalibrationButtonController& PlomButton() const;

  bool _isDefaultPosition = true;
};

class ToolbarVisualAdapter : public Component {
 public:
  Ref<ToolbarOrientationAdapter> PortraitOrientationAdapter, LandscapeOrientationAdapter;
  GnssMode CurrentGnssMode = GnssMode::Internal;

  void SwitchOrientation(bool isPortrait);
  void AdaptToCalibrationState(CalibrationState state, bool isPortrait);
  void ShowBackToLocationCalibrationButton(bool isShown);
  void SetDirectionDetectorState(bool isDetecting);

 private:
  Ref<ToolbarOrientationAdapter> _currentActiveMenu;
  CalibrationState _currentState = CalibrationState::Position;
};

}  // namespace plom
