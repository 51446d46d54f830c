// The menu for the type, depth and diameter of the pit. It has one panel for portrait and one for landscape.
#pragma once

#include "ApplicationOptions.h"
#include "PitViewConfiguration.h"
#include "PointerGesture.h"
#include "Slider.h"
#include "SwitchableOrientationController.h"
#include "Toggle.h"
#include "TypedEvents.h"

namespace plom {

using PitViewTypeEnumEvent = Event<PitViewType>;

class PitViewTypeToggle : public Component {
 public:
  PitViewType Type{};
  Ref<Toggle> ToggleButton;
  PitViewTypeEnumEvent SetPitViewTypeRequested;  // raised when ToggleButton is switched on
  void OnCreated() override;
};

// Returns the value of a slider as a text for the user, such as "9.9m", "12m" or "10'".
std::string SliderValueText(float metres, MeasurementSystem system);

class SliderValueDisplay : public Component {
 public:
  Ref<Slider> Source;
  Ref<TextGraphic> Text;
  void SetMeasurementSystem(MeasurementSystem system);
  void OnCreated() override;

 private:
  void ShowSliderValue();
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
};

class PitViewMenuController : public Component {
 public:
  Ref<Slider> DepthSlider, DiameterSlider;
  PitViewTypeEnumEvent PitViewTypeChanged;
  FloatEvent DepthValueChanged, DiameterValueChanged;

  void Initialize(float depth, float diameter, PitViewType initialType);
  void SetMeasurementSystem(MeasurementSystem system);
  void Show() { Object().SetActive(true); }
  void Hide() { Object().SetActive(false); }

  void OnCreated() override;
};

class PitViewConfigurationMenuDispatcher : public Component {
 public:
  Ref<PointerGesture> GestureBesidePanel;  // touches beside the panel; each release raises OnPitViewMovementRequested
  Ref<SwitchableOrientationController> Orientation;
  Event<> OnConfigurationFinished, OnPitViewMovementRequested;
  PitViewTypeEnumEvent PitViewTypeChanged;

  void Initialize(PitViewType initialType);
  void SetMeasurementSystem(MeasurementSystem system);
  void DoneButtonClicked() { OnConfigurationFinished.Invoke(); }

  void OnCreated() override;

 private:
  void SetUpActiveMenu();

  Ref<ScenePit> _pit;
  Ref<PitViewMenuController> _activeMenu;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  PitViewType _selectedPitType{};
};

void BuildPitViewConfigurationMenu(SceneObject& root);

}  // namespace plom
